// The value objects of the native interface: strings, dates, decimals, blobs, values, arrays, lists and ids.
#include "client.h"
#include "core/context/kxthread.h"
#include "groups/loading/obcollect.h"
#include "numbers/texts.h"

#include <cstring>

namespace {

using Kind = KXIValueKind;
constexpr KXRESULT FAIL = KXRESULT_FAIL;

// A pointer to a virtual member holds its offset in the table, plus 1.
size_t slot_of(auto member) {
    // Only the first word of the member pointer is copied. With pointers of 8 bytes, Release in
    // slot 2 is held as 2 * 8 + 1 = 17, and 17 / 8 gives 2 again, as the division drops the extra
    // 1.
    uintptr_t offset;
    std::memcpy(&offset, &member, sizeof offset);
    return offset / sizeof(void*);
}

// Compiled callers reach a method by its place in the table and not by its name. A virtual method
// that is added, removed or moved shifts those behind it, so a failure here means that the binary
// interface has changed.
TEST(NativeInterface, KeepsItsSlots) {
    const std::pair<size_t, size_t> slots[] = {
        {slot_of(&KXIUnknown::Release), 2},
        {slot_of(&KXIString::Compare), 11},
        {slot_of(&KXIStringList::Previous), 9},
        {slot_of(&KXIBlob::IsNull), 8},
        {slot_of(&KXIDate::Compare), 11},
        {slot_of(&KXIDateToString::GetDayName), 5},
        {slot_of(&KXITime::FromString), 14},
        {slot_of(&KXIDateTime::Compare), 7},
        {slot_of(&KXIDecimal::SetDouble), 7},
        {slot_of(&KXIValue::GetArray), 25},
        {slot_of(&KXIValue::SetLongLong), 34},
        {slot_of(&KXIValue::Copy), 48},
        {slot_of(&KXIArgument::Copy), 7},
        {slot_of(&KXIArray::SetToNull), 10},
        {slot_of(&KXIArrayBounds::SetUpperBound), 6},
        {slot_of(&KXISession::GetRuntimeContext), 9},
        {slot_of(&KXISessionRuntime::DestroyRuntime), 6},
        {slot_of(&KXIInstance::InvokeById), 10},
        {slot_of(&KXIInstance::Copy), 15},
        {slot_of(&KXIClassDef::FindMatchingFunction), 20},
        {slot_of(&KXIClassDef::GetPropertyCount), 28},
        {slot_of(&KXIScriptDef::GetAccess), 26},
        {slot_of(&KXIScriptDef::GetNumThrownExceptions), 32},
        {slot_of(&KXIVariableDef::GetPropertyCount), 21},
        {slot_of(&KXIEnumerationDef::GetItemCount), 13},
        {slot_of(&KXIGenerator::GetDefinition), 4},
        {slot_of(&KXIGeneratorRegistry::CreateGenerator), 6},
    };
    for (const auto& [actual, stated] : slots)
        EXPECT_EQ(actual, stated);
}

TEST(NativeStrings, AreChangedAndCut) {
    const auto text = string(nullptr);
    EXPECT_TRUE(ask(text, &KXIString::IsNull));
    // Nothing can be inserted into a null string, not even at 0, but appending turns it into a
    // real one.
    EXPECT_EQ(text->Insert(0, string(u"x").get()), FAIL);
    text->Append(string(u"b字").get());
    // The string is appended to itself, so its old content must be read whole before it changes.
    // It becomes "b字b字".
    text->Append(text.get());
    // The string has 4 units, and a place equal to the length is already refused. Only Append adds
    // at the end.
    EXPECT_EQ(text->Insert(4, string(u"x").get()), FAIL);
    text->Insert(0, string(u"a").get());
    EXPECT_EQ(text_of(text), "ab字b字");
    EXPECT_EQ(ask(text, &KXIString::GetLength), 5u);
    // The second number is the end, not a length: units 1 and 2 are given, and 3 is left out.
    EXPECT_EQ(ask(text, &KXIString::Substring, 1, 3), "b字");
    KXIString* none;
    // The end must lie below the length, so with 5 units an end of 5 is refused.
    EXPECT_EQ(text->Substring(1, 5, &none), FAIL);
    EXPECT_EQ(ask(string(u"ab"), &KXIString::Compare, string(u"abc").get()), -1);
    // Compare gives just 1 here, not the distance between the two characters.
    EXPECT_EQ(ask(string(u"字"), &KXIString::Compare, string(u"abc").get()), 1);

    void* untouched = &none;
    EXPECT_EQ(text->QueryInterface(KXIBlob::ID, &untouched), FAIL);
    // When an interface is not supported, the caller's pointer keeps its old value and is not set
    // to null. Callers must go by the result.
    EXPECT_EQ(untouched, &none);
}

TEST(NativeStrings, GoThroughBlobsWithTheirTerminator) {
    const auto text = string(u"a字");
    EXPECT_EQ(ask(text, &KXIString::GetCharAt, 1), u'字');
    char16_t none;
    // The terminator is part of the blob but cannot be read as a character.
    EXPECT_EQ(text->GetCharAt(2, &none), FAIL);
    const auto conversion = [](const Counted<KXIString>& of) { // No id leads there.
        return dynamic_cast<KXIStringToBlob*>(of.get());
    };
    const auto blob = ask(conversion(text), &KXIStringToBlob::ToBlob);
    const auto copy = string(nullptr);
    // This pointer is not counted. It is valid only as long as copy lives.
    KXIStringToBlob* const reader = conversion(copy);
    EXPECT_EQ(reader->FromBlob(blob.get()), 0);
    EXPECT_EQ(text_of(copy), "a字");
    // Size 0 has no terminator, 3 ends in the middle of a unit, and 4 holds "ab" with no zero unit
    // behind it.
    for (const uint32_t size : {0, 3, 4}) // without the terminator, or half a unit
        EXPECT_EQ(reader->FromBlob(make(CreateKXIBlob, size, "a\0b\0").get()), FAIL) << size;
    // A refused blob leaves the string as it was.
    EXPECT_EQ(text_of(copy), "a字");
}

TEST(NativeLists, HaveOneCursor) {
    const auto list = make(CreateKXIStringList);
    const Counted<KXIString> items[] = {string(u"a"), string(u"b"), string(u"c")};
    for (const auto& item : items)
        list->Add(item.get());
    EXPECT_EQ(list->Remove(items[1].get()), 0);
    EXPECT_EQ(list->Remove(items[1].get()), FAIL);
    EXPECT_EQ(ask(list, &KXIStringList::First), "a");
    // The item "b" is gone, so the cursor goes from "a" straight to "c".
    EXPECT_EQ(ask(list, &KXIStringList::Next), "c");
    KXIString* none;
    // There is nothing behind the last item, and the list does not start again from the front.
    EXPECT_EQ(list->Next(&none), FAIL);
    EXPECT_EQ(ask(list, &KXIStringList::Last), "c");
    EXPECT_EQ(ask(list, &KXIStringList::Previous), "a");
    EXPECT_EQ(list->Previous(&none), FAIL);
}

TEST(NativeMoments, CountAsPeopleDo) {
    const auto leap_day = make(CreateKXIDate, 2024, 2, 29);
    KXIDate* none;
    EXPECT_EQ(CreateKXIDate(2023, 2, 29, &none), FAIL);
    const auto next = ask(leap_day, &KXIDate::RelativeDate, 1);
    EXPECT_EQ(ask(next, &KXIDate::GetMonth), 3u);
    // 2024-03-01 is a Friday, which has the number 5.
    EXPECT_EQ(ask(next, &KXIDate::GetDayOfWeek), 5u);
    // The result is positive when the date that is asked is the later one. SecondsAfter counts the
    // same way.
    EXPECT_EQ(ask(next, &KXIDate::DaysAfter, leap_day.get()), 1);
    // The years differ, and the result is 2024 - 2021 = 3. It is neither a plain sign nor a number
    // of days, so callers should rely on its sign alone.
    EXPECT_EQ(ask(leap_day, &KXIDate::Compare, make(CreateKXIDate, 2021, 12, 31).get()), 3);

    // Two hours after 23:00 would be 1:00 of the next day. A time has no day to carry into, so it
    // stops at 23:59:59.
    const auto late = ask(make(CreateKXITime, 23, 0, 0), &KXITime::RelativeTime, 7200);
    const auto moment = make(CreateKXIDateTime, leap_day.get(), late.get());
    const auto text = [](const auto& of) {
        return ask(kxi_query<KXIDateTimeToString>(of.get()), &KXIDateTimeToString::ToString);
    };
    EXPECT_EQ(text(moment), "2024/2/29 23:59:59");

    const auto copy = make(CreateKXIDateTimeRuntime, nullptr);
    EXPECT_EQ(text(copy), "(Null)");
    const auto bytes = ask(kxi_query<KXIDateTimeToBlob>(moment.get()), &KXIDateTimeToBlob::ToBlob);
    // The moment without a value is filled in place from the bytes of the other one.
    EXPECT_EQ(kxi_query<KXIDateTimeToBlob>(copy.get())->FromBlob(bytes.get()), 0);
    EXPECT_EQ(text(copy), text(moment));
}

TEST(NativeMoments, AreReadFromText) {
    const auto date = make(CreateKXIDate, 2000, 1, 1);
    const auto reader = kxi_query<KXIDateToString>(date.get());
    // Reading changes the object itself. The same date is asked for its day below, through its
    // other interface.
    EXPECT_EQ(reader->FromString(string(u"2024/2/29").get()), 0);
    EXPECT_EQ(ask(date, &KXIDate::GetDay), 29u);
    // 2024-02-29 is a Thursday. The expected name comes from the program's messages, so no
    // language is fixed here.
    EXPECT_EQ(ask(reader, &KXIDateToString::GetDayName), shr_to_utf8(kx_message(texts::thursday)));

    const auto time = make(CreateKXITime, 1, 2, 3);
    EXPECT_EQ(time->FromString(string(u"23:04:05").get()), 0);
    EXPECT_EQ(ask(time, &KXITime::GetHour), 23u);
    EXPECT_EQ(ask(time, &KXITime::GetMinute), 4u);
    EXPECT_EQ(ask(time, &KXITime::GetSecond), 5u);
    EXPECT_EQ(ask(time, &KXITime::SecondsAfter, make(CreateKXITime, 23, 4, 0).get()), 5);
}

TEST(NativeDecimals, TakeBadTextForZero) {
    const auto decimal = make(CreateKXIDecimal);
    // The good number goes first. The 0 after "abc" then shows that bad text replaces the old
    // value, although the call reports success.
    for (const auto& [text, number] : {std::pair(u"-12.5", -12.5), {u"abc", 0}}) {
        EXPECT_EQ(kxi_query<KXIDecimalToString>(decimal.get())->FromString(string(text).get()), 0);
        EXPECT_EQ(ask(decimal, &KXIDecimal::GetDouble), number);
    }
}

TEST(NativeBlobs, RefuseRangesThatWrap) {
    const auto blob = make(CreateKXIBlob, 4, "abcd");
    KXIBlob* none;
    EXPECT_EQ(blob->GetSubBlob(2, 3, &none), FAIL);
    // In 32 bits 2 + UINT32_MAX wraps to 1, which would pass a simple check against the length 4.
    // The place in the next line wraps in the same way, to 3.
    EXPECT_EQ(blob->GetSubBlob(2, UINT32_MAX, &none), FAIL);
    EXPECT_EQ(blob->SetBytes(UINT32_MAX, blob.get()), FAIL);
    // Here the second number is a length, unlike in Substring: 3 bytes from place 1 are "bcd".
    // Written over the start of "abcd" they give "bcdd", while the length stays 4.
    EXPECT_EQ(blob->SetBytes(0, ask(blob, &KXIBlob::GetSubBlob, 1, 3).get()), 0);
    EXPECT_EQ(std::memcmp(ask(blob, &KXIBlob::GetData), "bcdd", 4), 0);
}

TEST(NativeUtilities, ReadAndWriteIdsAndLibraryLists) {
    EXPECT_EQ(make(KXUtil_StringForKXIID, KXIUnknown::ID), "{70E5D401-94BA-11D0-98A8-00805F8A0DA5}");
    // Spaces before the id, small letters and text behind the closing brace are all accepted.
    KXIID id = make(KXUtil_KXIIDForString, string(u"  {9ec821c0-9590-11d0-8ecf-00805f8a5e23}!").get());
    // Without the closing brace the text is refused. The next line shows that id still has what
    // was read before.
    EXPECT_EQ(KXUtil_KXIIDForString(string(u"{70E5D401-94BA-11D0-98A8-00805F8A0DA5").get(), &id), FAIL);
    EXPECT_TRUE(KXUtil_IsEqualKXIID(id, KXIClassDef::ID));
    // Both kinds of slash end a folder, so only the file names remain, and each is joined to the
    // new folder with a backslash.
    EXPECT_EQ(make(KXUtil_ReplaceLibraryPathsIn, string(u"c:\\app\\a.kxl;/lib/b.kxd").get(),
                   string(u"e:\\new").get()),
              "e:\\new\\a.kxl;e:\\new\\b.kxd");
}

using NativeValues = NativeClient;

// A value of the kind is set, and then read as itself, as a copy and as one that was assigned from it.
template <class Content>
void check_kind(KXISession* session, Kind kind, KXRESULT (KXIValue::*set)(Content),
                KXRESULT (KXIValue::*get)(Content*), std::type_identity_t<Content> content,
                const auto& is_right) {
    SCOPED_TRACE(static_cast<int>(kind));
    const auto value = make(CreateKXIValue, kind, session);
    // A new value is null, except for a Boolean, which has a value from the start.
    EXPECT_EQ(ask(value, &KXIValue::IsNull), kind != Kind::Boolean);
    EXPECT_GE((*value.*set)(content), 0);
    // The second call sets a value that already has content, which must be replaced without an
    // error.
    EXPECT_GE((*value.*set)(content), 0);
    const auto assigned = make(CreateKXIValue, kind, session);
    EXPECT_GE(assigned->Assign(value.get()), 0);
    const auto any = make(CreateKXIValue, Kind::Any, session);
    // A value of the kind Any takes on the kind of what is set, and GetType tells that kind from
    // then on.
    EXPECT_GE((*any.*set)(content), 0);
    // The list is complete before the first round, so the copy is made while value still has its
    // content. Each round sets one of them to null, and the later ones must not notice.
    for (const auto& each : {value, ask(value, &KXIValue::Copy), assigned, any}) {
        EXPECT_EQ(ask(each, &KXIValue::GetType), kind);
        EXPECT_TRUE(is_right(ask(each, get)));
        // A setter of another kind is refused, also by the value that began as Any.
        EXPECT_EQ(each->SetLongLong(1, 0), FAIL);
        each->SetToNull(1);
        EXPECT_TRUE(ask(each, &KXIValue::IsNull));
    }
}

TEST_F(NativeValues, OfEachKindAreSetCopiedAndAssigned) {
    open();
    using V = KXIValue;
    const auto plain = [&](Kind kind, auto set, auto get, auto content) {
        // The content does not take part in finding the template's type. The setter and getter
        // alone decide it, and a plain number such as 200 is converted to fit them.
        check_kind(session.get(), kind, set, get, content, [&](auto read) { return read == content; });
    };
    plain(Kind::Char, &V::SetChar, &V::GetChar, u'字');
    plain(Kind::Byte, &V::SetByte, &V::GetByte, 200);
    plain(Kind::Int, &V::SetInt, &V::GetInt, -5);
    // Several of these numbers lie outside the narrower or signed range, so a wrong conversion
    // shows: 40000 is above 32767, and 4000000000 is above 2147483647.
    plain(Kind::UnsignedInt, &V::SetUnsignedInt, &V::GetUnsignedInt, 40000u);
    plain(Kind::Long, &V::SetLong, &V::GetLong, -70000);
    plain(Kind::UnsignedLong, &V::SetUnsignedLong, &V::GetUnsignedLong, 4000000000u);
    plain(Kind::Real, &V::SetReal, &V::GetReal, 1.5f);
    plain(Kind::Double, &V::SetDouble, &V::GetDouble, 1e100);
    plain(Kind::Boolean, &V::SetBoolean, &V::GetBoolean, 1);

    const auto compared = [&](Kind kind, auto set, auto get, const auto& content) {
        check_kind(session.get(), kind, set, get, content.get(), [&](const auto& read) {
            int32_t difference;
            // The object that is read need not be the one that was set, so contents are compared
            // and not pointers. The difference has a value only if Compare succeeded, which is why
            // the result is tested first.
            return read->Compare(content.get(), &difference) == 0 && difference == 0;
        });
    };
    const auto date = make(CreateKXIDate, 2024, 2, 29);
    const auto time = make(CreateKXITime, 13, 5, 9);
    const auto decimal = make(CreateKXIDecimal);
    decimal->SetDouble(2.25);
    compared(Kind::Date, &V::SetDate, &V::GetDate, date);
    compared(Kind::Time, &V::SetTime, &V::GetTime, time);
    compared(Kind::DateTime, &V::SetDateTime, &V::GetDateTime,
             make(CreateKXIDateTime, date.get(), time.get()));
    compared(Kind::Decimal, &V::SetDecimal, &V::GetDecimal, decimal);
    check_kind(session.get(), Kind::String, &V::SetString, &V::GetString, string(u"字").get(),
               [](const std::string& read) { return read == "字"; });
    check_kind(session.get(), Kind::Blob, &V::SetBlob, &V::GetBlob, make(CreateKXIBlob, 3, "abc").get(),
               [](const auto& read) { return ask(read, &KXIBlob::GetLength) == 3; });
}

TEST_F(NativeValues, KeepTheirOddRules) {
    open();
    const auto big = value(Kind::LongLong);
    // A LongLong that was never set has a copy that reads as the largest number.
    EXPECT_EQ(ask(ask(big, &KXIValue::Copy), &KXIValue::GetLongLong), INT64_MAX);
    // The low half comes first, then the high one: 2 * 2^32 + 1 = 0x200000001.
    EXPECT_EQ(big->SetLongLong(1, 2), KXRESULT_TRUE);
    EXPECT_EQ(ask(big, &KXIValue::GetLongLong), 0x200000001);

    const auto character = value(Kind::Char);
    // Assigning a Char that is null does not give null but a real character with the code 127.
    EXPECT_EQ(character->Assign(value(Kind::Char).get()), 0);
    EXPECT_FALSE(ask(character, &KXIValue::IsNull));
    EXPECT_EQ(ask(character, &KXIValue::GetChar), 127);
    // Any takes content through the setters, but not by assignment from a Char.
    EXPECT_EQ(value(Kind::Any)->Assign(character.get()), FAIL);

    double real;
    // Getters do not convert: a Long cannot be read as a Double.
    EXPECT_EQ(number(5)->GetDouble(&real), FAIL);
    KXIValue* none;
    EXPECT_EQ(CreateKXIValue(Kind::Handle, session.get(), &none), FAIL);
    EXPECT_EQ(CreateKXIValue(Kind::Long, nullptr, &none), FAIL);
}

TEST_F(NativeValues, InArgumentsAreSharedUnlessPassedByValue) {
    open();
    const auto original = number(1);
    const auto by_value = make(CreateKXIArgument, original.get(), KXIPassing::ByValue);
    const auto read_only = make(CreateKXIArgument, original.get(), KXIPassing::ReadOnly);
    original->SetLong(2);
    // The copy was made together with the argument, so the later change to 2 does not reach it.
    EXPECT_EQ(ask(ask(by_value, &KXIArgument::GetValue), &KXIValue::GetLong), 1);
    // This argument holds the very same object and not an equal one, but it does not let it be
    // exchanged.
    EXPECT_EQ(ask(read_only, &KXIArgument::GetValue), original);
    EXPECT_EQ(read_only->SetValue(number(3).get()), FAIL);
}

TEST_F(NativeValues, InArraysStayWithinTheBounds) {
    open();
    const auto bounds = [&](std::initializer_list<KXIBounds> pairs) {
        const auto list = make(CreateKXIArrayBoundsList);
        for (const KXIBounds& pair : pairs)
            list->Add(make(CreateKXIArrayBounds, pair.lower, pair.upper, session.get()).get());
        return list;
    };
    const auto array = make(CreateKXIArray, bounds({{1, 3}, {0, 1}}).get(), Kind::String, session.get());
    // This is the upper corner of both dimensions, the last place that is allowed. The other one
    // is over the first bound by 1.
    const int32_t last[] = {3, 1};
    const int32_t beyond[] = {4, 0};
    EXPECT_EQ(array->SetItem(last, 2, text(u"kept").get()), 0);
    EXPECT_EQ(array->SetItem(last, 2, number(5).get()), FAIL);
    // The number of indexes must match the two dimensions.
    EXPECT_EQ(array->SetItem(last, 1, text(u"lost").get()), FAIL);
    EXPECT_EQ(array->SetItem(beyond, 2, text(u"lost").get()), FAIL);

    const auto carrier = value(Kind::Array);
    EXPECT_EQ(carrier->SetArray(array.get()), 0);
    EXPECT_EQ(array->SetItem(last, 2, carrier.get()), FAIL);
    // The array is emptied after it was put into the carrier. The carrier still gives "kept", so
    // it has its own copy, and the refused items above have changed nothing.
    array->SetToNull();
    EXPECT_TRUE(ask(array, &KXIArray::IsNull));
    const auto copy = ask(carrier, &KXIValue::GetArray);
    EXPECT_EQ(ask(copy, &KXIArray::GetDimensionCount), 2u);
    EXPECT_EQ(ask(ask(copy, &KXIArray::GetItem, last, 2), &KXIValue::GetString), "kept");

    KXIArray* none;
    // An array of objects needs the name of a class, so this function refuses the kind. The one
    // used below takes the name.
    EXPECT_EQ(CreateKXIArray(bounds({{1, 2}}).get(), Kind::Object, session.get(), &none), FAIL);
    // 65536 * 65536 is 2^32, which becomes 0 in 32 bits. Such a size must be refused and not taken
    // for a small one.
    EXPECT_EQ(CreateKXIArray(bounds({{1, 65536}, {1, 65536}}).get(), Kind::Long, session.get(), &none), FAIL);

    const auto objects = make(CreateKXIUnboundedArrayOfObject, bounds({{1, 3}}).get(),
                              string(u"n_empty").get(), session.get());
    const auto object = value(Kind::Object);
    object->SetObject(ask(session, &KXISession::CreateInstance, string(u"n_empty").get()).get());
    EXPECT_EQ(objects->SetItem(last, 1, object.get()), 0);
    // Now only the array holds the object, and that must be enough to keep it through the
    // collection.
    object->SetToNull(1);
    ob_run_garbage_collection(ask(session, &KXISession::GetRuntimeContext), 1);
    EXPECT_TRUE(ask(ask(objects, &KXIArray::GetItem, last, 1), &KXIValue::GetObject));
}

TEST_F(NativeValues, FailOnceTheirRuntimeIsGone) {
    open();
    const auto survivor = text(u"gone");
    EXPECT_EQ(kxi_query<KXISessionRuntime>(session.get())->DestroyRuntime(), 0);
    KXIString* none;
    // The value outlives the runtime it was made in. Reading it must fail in an orderly way, and
    // the thread must have its earlier context again.
    EXPECT_EQ(survivor->GetString(&none), FAIL);
    EXPECT_EQ(rt_get_current_this(), ctx);
}

} // namespace
