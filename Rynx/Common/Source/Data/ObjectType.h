// Values with named attributes, and their types.
#pragma once

#include "Data/FieldDesc.h"
#include "Data/Record.h"

namespace rynx {

struct TAttribute {
  std::string Name;
  TDataType DataType = dtUnknown;
  uint32_t Length = 0;
  uint16_t Scale = 0;
  bool Fixed = false;
  std::shared_ptr<const TObjectType> ObjectType = {};  // of an object, array or table
};

// The way to an attribute. It points into the types.
struct TAttributeChain {
  struct TStep {
    const TAttribute* Attribute;
    std::optional<int> Index;  // of an array's element
  };
  std::vector<TStep> Steps;

  std::string AsString() const;
};

// An array has one attribute, ELEMENT.
struct TObjectType {
  std::string Name;
  TDataType DataType = dtObject;
  std::vector<TAttribute> Attributes;

  // Paths are written A.B, A[3] or [2].C, in any letter case. Null when one leads nowhere.
  const TAttribute* FindAttribute(std::string_view path) const;
  // These raise an error instead.
  const TAttribute& GetAttribute(std::string_view path) const;
  TAttributeChain GetAttributeChain(std::string_view path) const;
};

// The value of an object field. Attributes are named by their paths, and have their values as rows hold them.
class TDBObject {
 public:
  virtual ~TDBObject() = default;

  std::shared_ptr<const TObjectType> ObjectType;

  virtual bool IsNull() const = 0;
  virtual std::optional<std::string> GetAttributeValue(std::string_view /*path*/) const { return std::nullopt; }
  virtual void SetAttributeValue(std::string_view /*path*/, const TWireValue& /*value*/) {}
  virtual bool GetAttributeIsNull(std::string_view path) const { return !GetAttributeValue(path); }
};

// The name of the field for an element of an array.
std::string GetArrayFieldName(int index);

// Where the value of a field with a parent is: in the object of which field, and under which path.
struct TChildFieldPath {
  size_t Root;
  std::string Path;
};
TChildFieldPath GetChildFieldPath(const TFieldDescs& fields, size_t field);

}  // namespace rynx
