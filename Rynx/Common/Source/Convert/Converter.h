// Convert<source, destination> is the converter between two types. Each header holds overloads that say in `requires`
// which pairs are theirs:
//
//   ConvertNumber.h  numbers and booleans to all types; texts and memos to numbers
//   ConvertDate.h    dates and times to all types; texts, memos and variants to dates and times
//   ConvertText.h    texts, memos and GUIDs to what is neither a number nor a date
//   ConvertRaw.h     byte strings and dtBlob to all types
//   ConvertVariant.h variants to all but dates and times
//
// Values are read with ReadSource (Source.h) and written with PutValue, PutText, PutRaw and PutVariant (Store.h).
#pragma once

#include "Convert/Source.h"
#include "Convert/Store.h"
