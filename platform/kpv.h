#pragma once

#include <cstdint>
#include <type_traits>

#include "security/toolkit/providers.h"

// The platform's FIPS module. Except for the two below, its functions are the entries of a provider
// and take what these take (providers.h).
extern "C" {

// Starts the module after it has tested itself, with two values of 32 bytes and 4096 zero bytes to
// work with. Answers 0, 0xF00D when it runs already, or an error.
uint32_t kpv_FIPS140Initialize(uint32_t length1, const void* value1, uint32_t length2,
                               const void* value2, uint32_t, uint32_t, uint32_t, void* work,
                               qe::Context*);
// Answers 0, or 0xF00E when it doesn't run.
uint32_t kpv_FIPS140Deinitialize(qe::Context*);

qe::CurveEntries::Create kpv_ECCsecp521r1_2ParamsCreate;
}

// What the module provides.
struct KpvTables {
  qe::AesEntries aes;
  qe::EccEntries ecc;
  qe::EccExtEntries eccExt;
  qe::RsaEntries rsa;
  qe::RngEntries rng;
  qe::KdfEntries kdf;
  qe::ZModEntries zmod;
  qe::HashEntries sha1, sha256, sha512, md5;
  qe::HmacEntries hmacSha256;
};

// clang-format off
// Its functions, as ENTRY(table, function, entry, number of arguments).
#define KPV_HASH(ENTRY, table, H) \
  ENTRY(table, H##Begin, begin, 4) \
  ENTRY(table, H##Hash, hash, 4) \
  ENTRY(table, H##End, end, 3) \
  ENTRY(table, H##DigestGet, digestGet, 3) \
  ENTRY(table, H##CtxReset, ctxReset, 2) \
  ENTRY(table, H##CtxDuplicate, ctxDuplicate, 3) \
  ENTRY(table, H##Msg, msg, 6)
#define KPV_ENTRIES(ENTRY) \
  ENTRY(aes, kpv_AESParamsCreate, paramsCreate, 6) \
  ENTRY(aes, kpv_AESParamsGet, paramsGet, 4) \
  ENTRY(aes, kpv_AESParamsDestroy, paramsDestroy, 2) \
  ENTRY(aes, kpv_AESKeyGen, keyGen, 4) \
  ENTRY(aes, kpv_AESKeySet, keySet, 5) \
  ENTRY(aes, kpv_AESKeyGet, keyGet, 5) \
  ENTRY(aes, kpv_AESKeyDestroy, keyDestroy, 3) \
  ENTRY(aes, kpv_AESBegin, begin, 6) \
  ENTRY(aes, kpv_AESBeginV2, beginV2, 7) \
  ENTRY(aes, kpv_AESEncrypt, encrypt, 5) \
  ENTRY(aes, kpv_AESDecrypt, decrypt, 5) \
  ENTRY(aes, kpv_AESCtxReset, ctxReset, 4) \
  ENTRY(aes, kpv_AESEnd, end, 2) \
  ENTRY(aes, kpv_AESEncryptMsg, encryptMsg, 8) \
  ENTRY(aes, kpv_AESDecryptMsg, decryptMsg, 8) \
  ENTRY(aes, kpv_AESKeyWrap, keyWrap, 7) \
  ENTRY(aes, kpv_AESKeyUnwrap, keyUnwrap, 7) \
  ENTRY(aes, kpv_AESEncryptKeyGen, encryptKeyGen, 4) \
  ENTRY(aes, kpv_AESEncryptKeySet, encryptKeySet, 5) \
  ENTRY(aes, kpv_AESDecryptKeySet, decryptKeySet, 5) \
  ENTRY(aes, kpv_AESCCMStarAuthEncrypt, ccmStarAuthEncrypt, 11) \
  ENTRY(aes, kpv_AESCCMStarAuthDecrypt, ccmStarAuthDecrypt, 11) \
  ENTRY(ecc, kpv_ECCParamsGet, paramsGet, 19) \
  ENTRY(ecc, kpv_ECCParamsModeSet, paramsModeSet, 4) \
  ENTRY(ecc, kpv_ECCParamsModeGet, paramsModeGet, 4) \
  ENTRY(ecc, kpv_ECCParamsDestroy, paramsDestroy, 2) \
  ENTRY(ecc, kpv_ECCKeyGen, keyGen, 4) \
  ENTRY(ecc, kpv_ECCKeySet, keySet, 8) \
  ENTRY(ecc, kpv_ECCKeyGet, keyGet, 8) \
  ENTRY(ecc, kpv_ECCKeyExpand, keyExpand, 4) \
  ENTRY(ecc, kpv_ECCKeyPairCopy, keyPairCopy, 10) \
  ENTRY(ecc, kpv_ECCKeyDestroy, keyDestroy, 4) \
  ENTRY(ecc, kpv_ECCPublicKeyValidate, publicKeyValidate, 4) \
  ENTRY(ecc, kpv_ECCKeyPairExportData, keyPairExportData, 6) \
  ENTRY(ecc, kpv_ECCKeyPairImportData, keyPairImportData, 8) \
  ENTRY(ecc, kpv_ECDSANoHashSign, dsaNoHashSign, 9) \
  ENTRY(ecc, kpv_ECDSANoHashVerify, dsaNoHashVerify, 10) \
  ENTRY(ecc, kpv_ECDHCofacRawSharedGen, dhCofacRawSharedGen, 6) \
  ENTRY(ecc, kpv_ECDHRawSharedGen, dhRawSharedGen, 6) \
  ENTRY(ecc, kpv_ECDHCofacSharedGen, dhCofacSharedGen, 8) \
  ENTRY(ecc, kpv_ECDHKDFIEEESharedGen, dhKdfIeeeSharedGen, 8) \
  ENTRY(ecc, kpv_ECDHSharedGen, dhSharedGen, 8) \
  ENTRY(ecc, kpv_ECDHCofacRawXYSharedGen, dhCofacRawXySharedGen, 7) \
  ENTRY(ecc, kpv_ECIESEncrypt, iesEncrypt, 11) \
  ENTRY(ecc, kpv_ECIESDecrypt, iesDecrypt, 11) \
  ENTRY(ecc, kpv_ECIESKDFXOREncrypt, iesKdfXorEncrypt, 15) \
  ENTRY(ecc, kpv_ECIESKDFXORDecrypt, iesKdfXorDecrypt, 15) \
  ENTRY(eccExt, kpv_ECMQVSharedGen, mqvSharedGen, 11) \
  ENTRY(eccExt, kpv_ECMQVRawSharedGen, mqvRawSharedGen, 9) \
  ENTRY(eccExt, kpv_ECQVPubKeyReconstGen, qvPubKeyReconstGen, 5) \
  ENTRY(eccExt, kpv_ECQVPriKeyReconstGen, qvPriKeyReconstGen, 7) \
  ENTRY(eccExt, kpv_ECQVPriKeyDerive, qvPriKeyDerive, 7) \
  ENTRY(eccExt, kpv_ECQVPriKeyValidate, qvPriKeyValidate, 9) \
  ENTRY(eccExt, kpv_ECQVPubKeyConv, qvPubKeyConv, 7) \
  ENTRY(eccExt, kpv_ECNRNoHashSign, nrNoHashSign, 9) \
  ENTRY(eccExt, kpv_ECNRNoHashVerify, nrNoHashVerify, 10) \
  ENTRY(eccExt, kpv_ECSPEKEKeyGen, spekeKeyGen, 9) \
  ENTRY(rsa, kpv_RSAParamsCreate, paramsCreate, 5) \
  ENTRY(rsa, kpv_RSAParamsGet, paramsGet, 3) \
  ENTRY(rsa, kpv_RSAParamsDestroy, paramsDestroy, 2) \
  ENTRY(rsa, kpv_RSAKeySet, keySet, 20) \
  ENTRY(rsa, kpv_RSAKeyGen, keyGen, 6) \
  ENTRY(rsa, kpv_RSAKeyGetV2, keyGetV2, 20) \
  ENTRY(rsa, kpv_RSAKeyPairCopy, keyPairCopy, 10) \
  ENTRY(rsa, kpv_RSAKeyDestroy, keyDestroy, 4) \
  ENTRY(rsa, kpv_RSAPrivateEncrypt, privateEncrypt, 5) \
  ENTRY(rsa, kpv_RSAPublicDecrypt, publicDecrypt, 5) \
  ENTRY(rsa, kpv_RSAPKCS1v15NoHashSign, pkcs1v15NoHashSign, 8) \
  ENTRY(rsa, kpv_RSAPKCS1v15NoHashVerify, pkcs1v15NoHashVerify, 9) \
  ENTRY(rsa, kpv_RSAPKCS1v15SigPadExponent, pkcs1v15SigPadExponent, 7) \
  ENTRY(rsa, kpv_RSAPKCS1v15VerPadExponent, pkcs1v15VerPadExponent, 7) \
  ENTRY(rsa, kpv_RSAPKCS1v15Enc, pkcs1v15Enc, 7) \
  ENTRY(rsa, kpv_RSAPKCS1v15Dec, pkcs1v15Dec, 7) \
  ENTRY(rsa, kpv_RSAPSSSha1NoHashSign, pssSha1NoHashSign, 7) \
  ENTRY(rsa, kpv_RSAPSSSha224NoHashSign, pssSha224NoHashSign, 7) \
  ENTRY(rsa, kpv_RSAPSSSha256NoHashSign, pssSha256NoHashSign, 7) \
  ENTRY(rsa, kpv_RSAPSSSha384NoHashSign, pssSha384NoHashSign, 7) \
  ENTRY(rsa, kpv_RSAPSSSha512NoHashSign, pssSha512NoHashSign, 7) \
  ENTRY(rsa, kpv_RSAPSSSha1NoHashVerify, pssSha1NoHashVerify, 8) \
  ENTRY(rsa, kpv_RSAPSSSha224NoHashVerify, pssSha224NoHashVerify, 8) \
  ENTRY(rsa, kpv_RSAPSSSha256NoHashVerify, pssSha256NoHashVerify, 8) \
  ENTRY(rsa, kpv_RSAPSSSha384NoHashVerify, pssSha384NoHashVerify, 8) \
  ENTRY(rsa, kpv_RSAPSSSha512NoHashVerify, pssSha512NoHashVerify, 8) \
  ENTRY(rsa, kpv_RSAPKCS1v21SHA1Decrypt, pkcs1v21Sha1Decrypt, 9) \
  ENTRY(rsa, kpv_RSAPKCS1v21SHA1Encrypt, pkcs1v21Sha1Encrypt, 9) \
  ENTRY(rsa, kpv_RSAKeyPairExportData, keyPairExportData, 6) \
  ENTRY(rsa, kpv_RSAKeyPairImportData, keyPairImportData, 8) \
  ENTRY(rsa, kpv_RSAKEMRawSecretEncrypt, kemRawSecretEncrypt, 7) \
  ENTRY(rsa, kpv_RSAKEMRawSecretDecrypt, kemRawSecretDecrypt, 7) \
  ENTRY(rsa, kpv_RSANSizeGet, nSizeGet, 6) \
  ENTRY(rng, kpv_FIPS140ANSIRngCreate, create, 7) \
  ENTRY(rng, kpv_FIPS140ANSIRngDestroy, destroy, 2) \
  ENTRY(kdf, kpv_KDFANSISHA1Derive, ansiSha1, 7) \
  ENTRY(kdf, kpv_KDFIEEEDerive, ieee, 7) \
  ENTRY(kdf, kpv_KDFANSISHA224Derive, ansiSha224, 7) \
  ENTRY(kdf, kpv_KDFANSISHA256Derive, ansiSha256, 7) \
  ENTRY(kdf, kpv_KDFANSISHA384Derive, ansiSha384, 7) \
  ENTRY(kdf, kpv_KDFANSISHA512Derive, ansiSha512, 7) \
  ENTRY(kdf, kpv_KDFNISTAlt1Derive, nistAlt1, 8) \
  ENTRY(zmod, kpv_ZModCalcExpo, calcExpo, 9) \
  KPV_HASH(ENTRY, sha1, kpv_SHA1) \
  KPV_HASH(ENTRY, sha256, kpv_SHA256) \
  KPV_HASH(ENTRY, sha512, kpv_SHA512) \
  KPV_HASH(ENTRY, md5, kpv_MD5) \
  ENTRY(hmacSha256, kpv_HMACSHA256Begin, begin, 5) \
  ENTRY(hmacSha256, kpv_HMACSHA256Hash, hash, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256End, end, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256Msg, msg, 8) \
  ENTRY(hmacSha256, kpv_HMACSHA256CtxReset, ctxReset, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256TagGet, tagGet, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256KeySet, keySet, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256KeyGen, keyGen, 3) \
  ENTRY(hmacSha256, kpv_HMACSHA256KeyGet, keyGet, 5) \
  ENTRY(hmacSha256, kpv_HMACSHA256KeyDestroy, keyDestroy, 2) \
  ENTRY(hmacSha256, kpv_HMACSHA256BeginV2, beginV2, 3) \
  ENTRY(hmacSha256, kpv_HMACSHA256UpdateV2, updateV2, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256EndV2, endV2, 4) \
  ENTRY(hmacSha256, kpv_HMACSHA256MsgV2, msgV2, 6) \
  ENTRY(hmacSha256, kpv_HMACSHA256CtxResetV2, ctxResetV2, 2) \
  ENTRY(hmacSha256, kpv_HMACSHA256TagGetV2, tagGetV2, 4)
// clang-format on

#define KPV_DECLARE(table, name, entry, count) \
  extern "C" std::remove_pointer_t<decltype(KpvTables{}.table.entry)> name;
KPV_ENTRIES(KPV_DECLARE)
#undef KPV_DECLARE
