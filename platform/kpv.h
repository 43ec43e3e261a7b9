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
// Its functions, as ENTRY(table, function without the prefix, entry, number of arguments).
#define KPV_HASH(ENTRY, table, H) \
  ENTRY(table, H##Begin, begin, 4) \
  ENTRY(table, H##Hash, hash, 4) \
  ENTRY(table, H##End, end, 3) \
  ENTRY(table, H##DigestGet, digestGet, 3) \
  ENTRY(table, H##CtxReset, ctxReset, 2) \
  ENTRY(table, H##CtxDuplicate, ctxDuplicate, 3) \
  ENTRY(table, H##Msg, msg, 6)
#define KPV_ENTRIES(ENTRY) \
  ENTRY(aes, AESParamsCreate, paramsCreate, 6) \
  ENTRY(aes, AESParamsGet, paramsGet, 4) \
  ENTRY(aes, AESParamsDestroy, paramsDestroy, 2) \
  ENTRY(aes, AESKeyGen, keyGen, 4) \
  ENTRY(aes, AESKeySet, keySet, 5) \
  ENTRY(aes, AESKeyGet, keyGet, 5) \
  ENTRY(aes, AESKeyDestroy, keyDestroy, 3) \
  ENTRY(aes, AESBegin, begin, 6) \
  ENTRY(aes, AESBeginV2, beginV2, 7) \
  ENTRY(aes, AESEncrypt, encrypt, 5) \
  ENTRY(aes, AESDecrypt, decrypt, 5) \
  ENTRY(aes, AESCtxReset, ctxReset, 4) \
  ENTRY(aes, AESEnd, end, 2) \
  ENTRY(aes, AESEncryptMsg, encryptMsg, 8) \
  ENTRY(aes, AESDecryptMsg, decryptMsg, 8) \
  ENTRY(aes, AESKeyWrap, keyWrap, 7) \
  ENTRY(aes, AESKeyUnwrap, keyUnwrap, 7) \
  ENTRY(aes, AESEncryptKeyGen, encryptKeyGen, 4) \
  ENTRY(aes, AESEncryptKeySet, encryptKeySet, 5) \
  ENTRY(aes, AESDecryptKeySet, decryptKeySet, 5) \
  ENTRY(aes, AESCCMStarAuthEncrypt, ccmStarAuthEncrypt, 11) \
  ENTRY(aes, AESCCMStarAuthDecrypt, ccmStarAuthDecrypt, 11) \
  ENTRY(ecc, ECCParamsGet, paramsGet, 19) \
  ENTRY(ecc, ECCParamsModeSet, paramsModeSet, 4) \
  ENTRY(ecc, ECCParamsModeGet, paramsModeGet, 4) \
  ENTRY(ecc, ECCParamsDestroy, paramsDestroy, 2) \
  ENTRY(ecc, ECCKeyGen, keyGen, 4) \
  ENTRY(ecc, ECCKeySet, keySet, 8) \
  ENTRY(ecc, ECCKeyGet, keyGet, 8) \
  ENTRY(ecc, ECCKeyExpand, keyExpand, 4) \
  ENTRY(ecc, ECCKeyPairCopy, keyPairCopy, 10) \
  ENTRY(ecc, ECCKeyDestroy, keyDestroy, 4) \
  ENTRY(ecc, ECCPublicKeyValidate, publicKeyValidate, 4) \
  ENTRY(ecc, ECCKeyPairExportData, keyPairExportData, 6) \
  ENTRY(ecc, ECCKeyPairImportData, keyPairImportData, 8) \
  ENTRY(ecc, ECDSANoHashSign, dsaNoHashSign, 9) \
  ENTRY(ecc, ECDSANoHashVerify, dsaNoHashVerify, 10) \
  ENTRY(ecc, ECDHCofacRawSharedGen, dhCofacRawSharedGen, 6) \
  ENTRY(ecc, ECDHRawSharedGen, dhRawSharedGen, 6) \
  ENTRY(ecc, ECDHCofacSharedGen, dhCofacSharedGen, 8) \
  ENTRY(ecc, ECDHKDFIEEESharedGen, dhKdfIeeeSharedGen, 8) \
  ENTRY(ecc, ECDHSharedGen, dhSharedGen, 8) \
  ENTRY(ecc, ECDHCofacRawXYSharedGen, dhCofacRawXySharedGen, 7) \
  ENTRY(ecc, ECIESEncrypt, iesEncrypt, 11) \
  ENTRY(ecc, ECIESDecrypt, iesDecrypt, 11) \
  ENTRY(ecc, ECIESKDFXOREncrypt, iesKdfXorEncrypt, 15) \
  ENTRY(ecc, ECIESKDFXORDecrypt, iesKdfXorDecrypt, 15) \
  ENTRY(eccExt, ECMQVSharedGen, mqvSharedGen, 11) \
  ENTRY(eccExt, ECMQVRawSharedGen, mqvRawSharedGen, 9) \
  ENTRY(eccExt, ECQVPubKeyReconstGen, qvPubKeyReconstGen, 5) \
  ENTRY(eccExt, ECQVPriKeyReconstGen, qvPriKeyReconstGen, 7) \
  ENTRY(eccExt, ECQVPriKeyDerive, qvPriKeyDerive, 7) \
  ENTRY(eccExt, ECQVPriKeyValidate, qvPriKeyValidate, 9) \
  ENTRY(eccExt, ECQVPubKeyConv, qvPubKeyConv, 7) \
  ENTRY(eccExt, ECNRNoHashSign, nrNoHashSign, 9) \
  ENTRY(eccExt, ECNRNoHashVerify, nrNoHashVerify, 10) \
  ENTRY(eccExt, ECSPEKEKeyGen, spekeKeyGen, 9) \
  ENTRY(rsa, RSAParamsCreate, paramsCreate, 5) \
  ENTRY(rsa, RSAParamsGet, paramsGet, 3) \
  ENTRY(rsa, RSAParamsDestroy, paramsDestroy, 2) \
  ENTRY(rsa, RSAKeySet, keySet, 20) \
  ENTRY(rsa, RSAKeyGen, keyGen, 6) \
  ENTRY(rsa, RSAKeyGetV2, keyGetV2, 20) \
  ENTRY(rsa, RSAKeyPairCopy, keyPairCopy, 10) \
  ENTRY(rsa, RSAKeyDestroy, keyDestroy, 4) \
  ENTRY(rsa, RSAPrivateEncrypt, privateEncrypt, 5) \
  ENTRY(rsa, RSAPublicDecrypt, publicDecrypt, 5) \
  ENTRY(rsa, RSAPKCS1v15NoHashSign, pkcs1v15NoHashSign, 8) \
  ENTRY(rsa, RSAPKCS1v15NoHashVerify, pkcs1v15NoHashVerify, 9) \
  ENTRY(rsa, RSAPKCS1v15SigPadExponent, pkcs1v15SigPadExponent, 7) \
  ENTRY(rsa, RSAPKCS1v15VerPadExponent, pkcs1v15VerPadExponent, 7) \
  ENTRY(rsa, RSAPKCS1v15Enc, pkcs1v15Enc, 7) \
  ENTRY(rsa, RSAPKCS1v15Dec, pkcs1v15Dec, 7) \
  ENTRY(rsa, RSAPSSSha1NoHashSign, pssSha1NoHashSign, 7) \
  ENTRY(rsa, RSAPSSSha224NoHashSign, pssSha224NoHashSign, 7) \
  ENTRY(rsa, RSAPSSSha256NoHashSign, pssSha256NoHashSign, 7) \
  ENTRY(rsa, RSAPSSSha384NoHashSign, pssSha384NoHashSign, 7) \
  ENTRY(rsa, RSAPSSSha512NoHashSign, pssSha512NoHashSign, 7) \
  ENTRY(rsa, RSAPSSSha1NoHashVerify, pssSha1NoHashVerify, 8) \
  ENTRY(rsa, RSAPSSSha224NoHashVerify, pssSha224NoHashVerify, 8) \
  ENTRY(rsa, RSAPSSSha256NoHashVerify, pssSha256NoHashVerify, 8) \
  ENTRY(rsa, RSAPSSSha384NoHashVerify, pssSha384NoHashVerify, 8) \
  ENTRY(rsa, RSAPSSSha512NoHashVerify, pssSha512NoHashVerify, 8) \
  ENTRY(rsa, RSAPKCS1v21SHA1Decrypt, pkcs1v21Sha1Decrypt, 9) \
  ENTRY(rsa, RSAPKCS1v21SHA1Encrypt, pkcs1v21Sha1Encrypt, 9) \
  ENTRY(rsa, RSAKeyPairExportData, keyPairExportData, 6) \
  ENTRY(rsa, RSAKeyPairImportData, keyPairImportData, 8) \
  ENTRY(rsa, RSAKEMRawSecretEncrypt, kemRawSecretEncrypt, 7) \
  ENTRY(rsa, RSAKEMRawSecretDecrypt, kemRawSecretDecrypt, 7) \
  ENTRY(rsa, RSANSizeGet, nSizeGet, 6) \
  ENTRY(rng, FIPS140ANSIRngCreate, create, 7) \
  ENTRY(rng, FIPS140ANSIRngDestroy, destroy, 2) \
  ENTRY(kdf, KDFANSISHA1Derive, ansiSha1, 7) \
  ENTRY(kdf, KDFIEEEDerive, ieee, 7) \
  ENTRY(kdf, KDFANSISHA224Derive, ansiSha224, 7) \
  ENTRY(kdf, KDFANSISHA256Derive, ansiSha256, 7) \
  ENTRY(kdf, KDFANSISHA384Derive, ansiSha384, 7) \
  ENTRY(kdf, KDFANSISHA512Derive, ansiSha512, 7) \
  ENTRY(kdf, KDFNISTAlt1Derive, nistAlt1, 8) \
  ENTRY(zmod, ZModCalcExpo, calcExpo, 9) \
  KPV_HASH(ENTRY, sha1, SHA1) \
  KPV_HASH(ENTRY, sha256, SHA256) \
  KPV_HASH(ENTRY, sha512, SHA512) \
  KPV_HASH(ENTRY, md5, MD5) \
  ENTRY(hmacSha256, HMACSHA256Begin, begin, 5) \
  ENTRY(hmacSha256, HMACSHA256Hash, hash, 4) \
  ENTRY(hmacSha256, HMACSHA256End, end, 4) \
  ENTRY(hmacSha256, HMACSHA256Msg, msg, 8) \
  ENTRY(hmacSha256, HMACSHA256CtxReset, ctxReset, 4) \
  ENTRY(hmacSha256, HMACSHA256TagGet, tagGet, 4) \
  ENTRY(hmacSha256, HMACSHA256KeySet, keySet, 4) \
  ENTRY(hmacSha256, HMACSHA256KeyGen, keyGen, 3) \
  ENTRY(hmacSha256, HMACSHA256KeyGet, keyGet, 5) \
  ENTRY(hmacSha256, HMACSHA256KeyDestroy, keyDestroy, 2) \
  ENTRY(hmacSha256, HMACSHA256BeginV2, beginV2, 3) \
  ENTRY(hmacSha256, HMACSHA256UpdateV2, updateV2, 4) \
  ENTRY(hmacSha256, HMACSHA256EndV2, endV2, 4) \
  ENTRY(hmacSha256, HMACSHA256MsgV2, msgV2, 6) \
  ENTRY(hmacSha256, HMACSHA256CtxResetV2, ctxResetV2, 2) \
  ENTRY(hmacSha256, HMACSHA256TagGetV2, tagGetV2, 4)
// clang-format on

#define KPV_DECLARE(table, name, entry, count) \
  extern "C" std::remove_pointer_t<decltype(KpvTables{}.table.entry)> kpv_##name;
KPV_ENTRIES(KPV_DECLARE)
#undef KPV_DECLARE
