// A nonvisual class, as a module's author writes one from the documentation: it sorts by a script's
// judgement, keeps count of its work, and changes the variables that it is given.
#include "kxx.h"

#include <string>

namespace {

// The script gets this exception, because a method that leaves one pending answers KXNI_OK.
kxResult refuse(IKX_Session* session, const char16_t* reason) {
    // The class is looked up in a user object group of the same name, so the application has to
    // supply both, with a string field `text` for the reason.
    const kxRuntimeClass type =
        session->FindClass(session->FindGroup(u"n_sort_error", KXG_USEROBJECT), u"n_sort_error");
    const kxInstance error = session->NewObject(type);
    session->SetStringField(error, session->FindFieldIndex(type, u"text"), reason);
    session->RaiseException(error);
    return KXNI_OK;
}

class Sorter final : public IKX_NativeObject {
public:
    kxResult Invoke(IKX_Session* session, kxInstance self, uint16_t method, KXCallRecord* call) override {
        // These are the method numbers that Invoke receives, counted from 0, so a name put in the
        // middle renumbers those after it.
        enum { SORTED, SORT, COMPARISONS, REVERSE, TURN, MEASURE, CORRECT, MAKE, SQUARES };
        IKX_Value* first = call->arguments->GetAt(0);
        switch (method) {
        case SORT: return sort(session, self, *call);
        case COMPARISONS: return call->result->SetLongLong(comparisons_);
        case REVERSE: return reverse(session, first);
        case TURN: return turn(session, first->GetArray(), call->arguments->GetAt(1)->GetArray());
        case MEASURE: return measure(session, *call->arguments);
        case CORRECT: return correct(session, first->GetObject());
        case MAKE: return make(session, *call);
        case SQUARES: return squares(session, first->GetLong(), call->result);
        default: return KXNI_OK; // The event is for scripts.
        }
    }
    // The counterpart of `new Sorter` in KXX_CreateNonVisualObject; nothing may touch the object
    // afterwards.
    void Destroy() override { delete this; }

private:
    // The script compares two items in one call after the other, all with the same record.
    kxResult sort(IKX_Session* session, kxInstance self, const KXCallRecord& call) {
        const kxArray items = call.arguments->GetAt(0)->GetArray();
        const kxInstance judge = call.arguments->GetAt(1)->GetObject();
        const uint16_t compare =
            session->FindRoutineBySignature(session->GetClass(judge), u"compare", 0, u"any, any");
        KXCallRecord comparison;
        // The number found for `compare` isn't checked by itself: a judge that can't be called is
        // noticed here, before there is a prepared record to dispose of.
        if (session->PrepareCall(session->GetClass(judge), compare, &comparison) != KXNI_OK)
            return refuse(session, u"nobody can judge");
        const auto length = static_cast<int32_t>(session->GetArrayLength(items));
        int32_t moves = 0;
        // An insertion sort: items 1 to next - 1 are already in order, so it starts at 2, and an
        // array of one item or none needs no comparison. An exception from the judge ends it
        // early.
        for (int32_t next = 2; next <= length && !session->IsExceptionPending(); ++next)
            moves += insert(session, items, next, judge, compare, comparison);
        // Disposed of before the check for an exception, so that both ways out release the record.
        session->DisposeCall(&comparison);
        if (session->IsExceptionPending())
            return KXNI_OK;

        KXCallRecord event;
        // The event is fired even when nothing moved, with the number of moves as its argument;
        // the script then gets the same number as the result.
        session->AddLongArgument(&event, moves, 0);
        session->FireEvent(self, session->FindRoutineIndex(session->GetClass(self), u"sorted", 1, u"", 1),
                           &event);
        session->DisposeCall(&event);
        return call.result->SetLong(moves);
    }

    // Shifts larger items up by one place until the item from `at` fits, and returns the number of
    // shifts. With {3, 1, 2} and a judge that subtracts, the 1 passes the 3 (one move), then the 2
    // passes the 3 but not the 1 (one move), which makes two moves and three comparisons.
    int32_t insert(IKX_Session* session, kxArray items, int32_t at, kxInstance judge, uint16_t compare,
                   KXCallRecord& comparison) {
        // A taken value has to be handed back with FreeTakenValue, as is done below for both
        // `inserted` and `other`.
        IKX_Value* inserted = session->TakeArrayItemValue(items, &at);
        int32_t moves = 0;
        for (bool in_order = false; at > 1 && !in_order;) {
            const int32_t before = at - 1;
            IKX_Value* other = session->TakeArrayItemValue(items, &before);
            // The item from the lower place goes first, so a positive answer means that the two
            // are in the wrong order.
            session->SetValue(comparison.arguments->GetAt(0), other);
            session->SetValue(comparison.arguments->GetAt(1), inserted);
            ++comparisons_;
            // The result is read only after a call that succeeded without an exception. A failure
            // counts as "in order", which ends the loop and still lets the item be put back. So
            // does 0, and equal items therefore keep their order.
            in_order = session->CallObjectRoutine(judge, compare, &comparison) != KXNI_OK ||
                       session->IsExceptionPending() || comparison.result->GetLong() <= 0;
            if (!in_order) {
                session->SetArrayItemValue(items, &at, other);
                at = before;
                ++moves;
            }
            session->FreeTakenValue(other);
        }
        // `at` is now the gap that the last shift left, or the old place if nothing moved. Without
        // this write an item would be lost and its neighbour doubled.
        session->SetArrayItemValue(items, &at, inserted);
        session->FreeTakenValue(inserted);
        return moves;
    }

    // The caller's variable gets a new array.
    static kxResult reverse(IKX_Session* session, IKX_Value* variable) {
        const kxArray words = variable->GetArray();
        const kxArray reversed = session->NewUnboundedValueArray(KXT_STRING);
        const auto length = static_cast<int32_t>(session->GetArrayLength(words));
        for (int32_t from = 1; from <= length; ++from) {
            // Indexes count from 1: of three words, 1 goes to 3, 2 stays, and 3 goes to 1.
            const int32_t to = length + 1 - from;
            session->SetStringHandleArrayItem(reversed, &to,
                                              session->GetStringArrayItem(words, &from, nullptr));
        }
        return variable->SetArray(reversed);
    }

    // Swaps rows and columns, so that grid[2, 3] lands in turned[3, 2]. The bounds come from
    // `grid`, which must have two dimensions, and needn't start at 1. The result goes straight
    // into the caller's second array.
    static kxResult turn(IKX_Session* session, kxArray grid, kxArray turned) {
        KXArrayDescription* shape = session->DescribeArray(grid);
        const KXBounds* bounds = shape->bounds;
        for (int32_t row = bounds[0].lower; row <= bounds[0].upper; ++row) {
            for (int32_t column = bounds[1].lower; column <= bounds[1].upper; ++column) {
                const int32_t from[] = {row, column};
                const int32_t to[] = {column, row};
                session->SetLongArrayItem(turned, to, session->GetLongArrayItem(grid, from, nullptr));
            }
        }
        return session->FreeArrayDescription(shape);
    }

    // Argument 0 is read and arguments 1 to 4 are filled for the caller. Only the sum and the word
    // depend on the input: an empty array gives 0 and "few", and "many" starts at three items. The
    // date and the decimal are fixed.
    static kxResult measure(IKX_Session* session, IKX_Arguments& arguments) {
        const kxArray values = arguments.GetAt(0)->GetArray();
        const auto length = static_cast<int32_t>(session->GetArrayLength(values));
        double sum = 0;
        for (int32_t at = 1; at <= length; ++at)
            sum += session->GetDoubleArrayItem(values, &at, nullptr);
        arguments.GetAt(1)->SetDouble(sum);
        arguments.GetAt(2)->SetString(length > 2 ? u"many" : u"few");
        const kxDate day = session->NewDate();
        session->SetDate(day, 2024, 2, 29);
        arguments.GetAt(3)->SetDate(day);
        const kxDecimal exact = session->NewDecimal();
        session->SetDecimal(exact, u"12.345");
        return arguments.GetAt(4)->SetDecimal(exact);
    }

    // Changes the caller's own object in place, finding its fields by name: an amount of 41
    // becomes 42.
    static kxResult correct(IKX_Session* session, kxInstance entry) {
        const kxRuntimeClass type = session->GetClass(entry);
        const uint16_t amount = session->FindFieldIndex(type, u"amount");
        session->SetStringField(entry, session->FindFieldIndex(type, u"name"), u"corrected");
        return session->SetLongField(entry, amount, session->GetLongField(entry, amount, nullptr) + 1);
    }

    static kxResult make(IKX_Session* session, const KXCallRecord& call) {
        // The class to create comes from the call record, so no class name is needed here, but it
        // must have a field `name`.
        const kxInstance entry = session->NewObject(call.result_class);
        session->SetStringField(entry, session->FindFieldIndex(call.result_class, u"name"), u"made");
        return call.result->SetObject(entry);
    }

    // A count of 3 gives {1, 4, 9}; zero or less gives an empty array. The squares fit the 32-bit
    // items up to a count of 46340.
    static kxResult squares(IKX_Session* session, int32_t count, IKX_Value* result) {
        const kxArray numbers = session->NewUnboundedValueArray(KXT_LONG);
        for (int32_t number = 1; number <= count; ++number)
            session->SetLongArrayItem(numbers, &number, number * number);
        return result->SetArray(numbers);
    }

    // Runs on over all sorts of this object and is never set back.
    int64_t comparisons_ = 0;
};

} // namespace

uint32_t KXX_GetVersion() {
    return KXX_VERSION;
}

// The class name isn't looked at: whatever class is asked for, the answer is a Sorter.
kxResult KXX_CreateNonVisualObject(IKX_Session*, kxInstance, const char16_t*, IKX_NativeObject** out) {
    *out = new Sorter;
    return KXNI_OK;
}

kxResult KXX_InvokeGlobalFunction(IKX_Session* session, const char16_t* name, KXCallRecord* call) {
    std::u16string text = name;
    // Appends "+" and the word for each argument, or "-" for a null one: a function `join` called
    // with "a", null and "b" returns "join+a-b".
    for (int16_t i = 0; i < call->arguments->GetCount(); ++i) {
        const char16_t* word = session->GetString(call->arguments->GetAt(i)->GetString());
        text += word ? u"+" + std::u16string(word) : u"-";
    }
    return call->result->SetString(text.c_str());
}
