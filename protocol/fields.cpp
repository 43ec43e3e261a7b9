#include "protocol/fields.h"

#include "runtime/text/hex.h"

namespace yul::yul_im {

void FieldWriter::operator()(const std::string& text) const {
  // An empty text looks like the one of old clients: no flag, a NUL.
  const bool flagged = !(flags & Bytes) && !text.empty();
  bits::LteWriter field(flagged ? tag | bits::protocol::kTextFlag : tag, out);
  if (!(flags & Bytes)) out.push_back(0);
  out += text;
  field.finish();
}

void FieldWriter::operator()(const Tle& structure) const {
  bits::LteWriter field(tag, out);
  structure.write(out);
  field.finish();
}

void FieldWriter::operator()(std::int64_t value) const {
  bits::LteWriter field(tag, out);
  bits::writeVarint64(value, out);
  field.finish();
}

void FieldReader::operator()(std::string& text) const {
  if (flags & Bytes) {
    text.assign(field.begin, field.end);
  } else {
    bits::protocol::readString(field, text);
  }
  pos = field.end;
}

void FieldReader::operator()(std::int64_t& value) const {
  value = static_cast<std::int64_t>(bits::readVarint64(pos, field.end));
}

void FieldReader::operator()(bool& value) const {
  value = bits::read<std::uint8_t>(pos, field.end) != 0;
}

void FieldPrinter::operator()(const std::string& text) const {
  if (flags & Secret) {
    out << "len=" << text.size();
  } else if (flags & Bytes) {
    out << "len=" << text.size() << ", " << string::Hex{text.data(), text.size()};
  } else {
    out << '"' << text << '"';
  }
}

void FieldPrinter::operator()(const Tle& structure) const { structure.print(out, level); }
void FieldPrinter::operator()(std::int64_t value) const { out << value; }
void FieldPrinter::operator()(float value) const { out << value; }
void FieldPrinter::operator()(bool value) const { out << (value ? "true" : "false"); }

void FieldList::write(std::string& out) const {
  for (std::size_t i = 0; i < size_; ++i) {
    const Field& field = fields_[i];
    field.kind->write({out, field.tag, field.flags}, field.member);
  }
}

void FieldList::print(std::ostream& out, unsigned level) const {
  out << "{\n";
  for (std::size_t i = 0; i < size_; ++i) {
    const Field& field = fields_[i];
    if (!field.kind->count(field.member)) continue;
    indent(out, level + 1) << field.name << ": ";
    field.kind->print({out, level + 1, field.flags}, field.member);
    out << '\n';
  }
  indent(out, level) << '}';
}

FieldList::Field* FieldList::find(std::uint8_t tag) {
  for (std::size_t tried = 0; tried < size_; ++tried) {
    Field& field = fields_[next_];
    if (tag == field.tag || (field.isText && tag == (field.tag | bits::protocol::kTextFlag))) {
      return &field;
    }
    if (++next_ == size_) next_ = 0;
  }
  return nullptr;
}

void FieldList::read(std::string_view structure, bool isMessage, const std::uint8_t* start,
                     const std::uint8_t*& pos, const std::uint8_t* end) {
  bool ended = !isMessage;
  while (pos != end) {
    const std::size_t offset = pos - start;
    bits::LteView lte;
    bits::readLte(lte, pos, end);
    if (isMessage && lte.tag == 0) {
      if (lte.length) {
        throw invalid_message(structure, "Invalid TLE end marker: LTE size is not zero", offset);
      }
      if (pos != end) {
        throw invalid_message(structure, "TLE end marker found before end of TLE", offset);
      }
      ended = true;
    } else if (Field* const field = find(lte.tag)) {
      if (field->met && !field->kind->repeats) {
        throw invalid_message(std::string(structure) + ": Found duplicate LTE for " + field->name +
                              " field");
      }
      field->met = true;
      field->kind->read({lte, pos, field->flags}, field->member);
    } else {
      pos = lte.end;
    }
  }
  if (!ended) throw invalid_message(std::string(structure) + " does not contain a TLE end marker");
  checkRequired(structure);
}

void FieldList::checkRequired(std::string_view structure) const {
  std::string missing;
  for (std::size_t i = 0; i < size_; ++i) {
    const Field& field = fields_[i];
    if (!(field.flags & Required) || (field.met && field.kind->count(field.member))) continue;
    missing.append(" ").append(field.name);
  }
  if (!missing.empty()) {
    throw invalid_message(std::string(structure) + " missing required field(s):" + missing);
  }
}

void FieldList::checkArguments(std::string_view structure) const {
  constexpr std::size_t maxElements = 65535;
  for (std::size_t i = 0; i < size_; ++i) {
    const Field& field = fields_[i];
    const std::size_t count = field.kind->count(field.member);
    const char* const problem = count > maxElements ? " exceeds the max number of elements"
                                : count || !(field.flags & Required) ? nullptr
                                : field.kind->list ? " is required and cannot be empty"
                                                   : " is required and cannot be null";
    if (problem) {
      throw invalid_message(std::string(structure) + " field " + field.name + problem);
    }
  }
}

}  // namespace yul::yul_im
