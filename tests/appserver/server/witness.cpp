// The component of the kind "witness" takes any call, since the operation's name carries the signature. It
// shares no code with the engine's marshaling, and so is the check on it. What it saw is a text such as
//
//     f(1, "a", {2.5, null}, <0a0b>, (3, 'c'))
//
// in which decimals and blobs are their bytes, dates their numbers, and a structure stands in parentheses. It
// is noted with the server. The beginning of the function's name says what the result is:
//
//     echo...    the first argument of the result's type
//     hex...     the bytes of the arguments, as a string; no argument may be passed by reference
//     throw...   a user exception: the first argument is its id, and the others are its members
//     all else   the text when the result is a string, and else an empty value
//
// An argument passed by reference comes back with the value of the first argument of its type. In a function
// whose name ends in "_out3" the third one isn't sent.
//
// The component's properties declare what no signature tells: "struct.s_point=LL" the fields of a structure,
// and "property.size=L" the type of a property. Any other class is a result set or a reference.
#include "appserver/server/server.h"

#include <charconv>

namespace zepd {

namespace {

// --- Signatures --------------------------------------------------------------------------------------------

struct Type {
    char letter = 'Q';
    std::string class_name;
    bool is_array = false;
    uint32_t fixed_length = 0; // It is 0 for an unbounded array.

    bool operator==(const Type&) const = default;
};

struct Parameter {
    Type type;
    bool by_reference;
};

bool take(std::string_view& text, std::string_view prefix) {
    const bool found = text.starts_with(prefix);
    if (found)
        text.remove_prefix(prefix.size());
    return found;
}

bool take(std::string_view& text, int32_t& number) {
    const auto read = std::from_chars(text.begin(), text.end(), number);
    text = {read.ptr, text.end()};
    return read.ec == std::errc();
}

// This reads what follows the opening bracket, such as "2_0TO5__".
bool take_bounds(std::string_view& text, Type& type) {
    while (!take(text, "__")) {
        take(text, "_");
        int32_t lower = 1, upper = 0;
        if (!take(text, upper))
            return false;
        if (take(text, "TO")) {
            lower = upper;
            take(text, upper);
        }
        type.fixed_length = std::max(type.fixed_length, 1u) * (upper - lower + 1);
    }
    return true;
}

// The text has "__C" for a point, "__" for each bracket and "_" for a comma. Other texts give nothing.
std::optional<std::vector<Parameter>> parse_signature(std::string_view text) {
    constexpr std::string_view LETTERS = "QILFDMSBNUOYTWHZKEC";
    std::vector<Parameter> parameters;
    while (!text.empty()) {
        const bool by_reference = take(text, "R");
        take(text, "X");
        if (text.empty() || LETTERS.find(text[0]) == LETTERS.npos)
            return std::nullopt;
        Type type{text[0], ""};
        text.remove_prefix(1);
        if (type.letter == 'C') {
            type.class_name = text.substr(0, text.find("__C"));
            if (!take(text, type.class_name + "__C"))
                return std::nullopt;
        }
        type.is_array = take(text, "__");
        if (type.is_array && !take_bounds(text, type))
            return std::nullopt;
        parameters.push_back({type, by_reference});
    }
    return parameters;
}

// --- Values ------------------------------------------------------------------------------------------------

struct Value {
    std::string text = {};                      // For an array or a structure it holds the two brackets.
    std::function<void(ZepStream*)> write = {}; // It writes what comes before the parts.
    std::vector<Value> parts = {};
    bool parts_have_indicators = true;
    bool is_null = false;

    std::string shown() const {
        if (is_null)
            return "null";
        std::string list;
        for (const Value& part : parts)
            list += (list.empty() ? "" : ", ") + part.shown();
        return parts.empty() ? text : text.front() + list + text.back();
    }

    void write_to(ZepStream* stream) const {
        if (write)
            write(stream);
        for (const Value& part : parts)
            part.write_to(stream);
    }

    // The indicator of a part follows those of its own parts.
    void list_nested_indicators(std::vector<bool*>& list) {
        for (Value& part : parts) {
            part.list_nested_indicators(list);
            if (parts_have_indicators)
                list.push_back(&part.is_null);
        }
    }
};

std::string shown(std::integral auto number) {
    return std::to_string(number);
}
std::string shown(std::floating_point auto number) {
    char text[32];
    return {text, std::to_chars(text, std::end(text), number).ptr};
}
std::string shown(bool truth) {
    return truth ? "true" : "false";
}
std::string shown(const ZepString& text) {
    return '"' + std::string(text.view()) + '"';
}
std::string shown(const OctetSeq& bytes) {
    std::string text;
    for (const uint8_t byte : bytes)
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 0xF]};
    return '<' + text + '>';
}
std::string shown(const MJD::Timestamp& moment) {
    return shown(moment.date) + '+' + shown(moment.time);
}
std::string shown(const CORBA_Object& object) {
    return object.is_nil() ? "nil" : "object";
}
std::string shown(const TabularResults::ResultSet& table) {
    return shown(table.rowCount) + " rows of " + shown(table.columns.length()) + " columns";
}
std::string shown(const TabularResults::ResultSets& tables) {
    return shown(tables.length()) + " result sets";
}

// Without a stream, this and the readers below give the empty value.
template <class T>
Value read_as(ZepStream* stream) {
    const auto value = std::make_shared<T>(stream ? zep_read<T>(stream) : T{});
    return {shown(*value), [value](ZepStream* to) {
                zep_write(to, *value);
            }};
}

Value read_character(ZepStream* stream) {
    char byte = ' ';
    if (stream)
        stream->ops->read_char(stream, &byte);
    return {{'\'', byte, '\''}, [byte](ZepStream* to) {
                to->ops->write_char(to, &byte, 1);
            }};
}

// A block of indicators has those of the top level, and then perhaps those of all that is nested.
std::vector<bool*> indicators_of(std::vector<Value>& values) {
    std::vector<bool*> list;
    for (Value& value : values)
        list.push_back(&value.is_null);
    for (Value& value : values)
        value.list_nested_indicators(list);
    return list;
}

// --- The component -----------------------------------------------------------------------------------------

class Witness {
public:
    Witness(Server& server, const Component& component) : server_(server), component_(component) {}

    void serve(ZepCall& call) {
        const std::string& operation = call.operation;
        if (operation.starts_with("_get_") || operation.starts_with("_set_"))
            return serve_property(call.stream, operation.substr(std::size("_get_") - 1), operation[1] == 's');
        const size_t end_of_name = operation.find("__");
        const std::string signature = end_of_name == operation.npos ? "" : operation.substr(end_of_name + 2);
        // "__N" promises null indicators, also where the signature is only whole with it.
        const bool has_indicators = operation.ends_with("__N");
        auto parameters = parse_signature(signature);
        if (has_indicators && !parameters)
            parameters = parse_signature(signature.substr(0, signature.size() - 3));
        if (!parameters || parameters->empty())
            throw CORBA_BAD_OPERATION();
        if (operation.starts_with("hex"))
            return answer_with_bytes(call.stream, has_indicators);
        serve_function(call.stream, operation.substr(0, end_of_name), *parameters, has_indicators);
    }

private:
    std::optional<std::vector<Parameter>> declared(const std::string& key) const {
        return component_.properties.contains(key) ? parse_signature(component_.property(key)) : std::nullopt;
    }

    Value read_array(ZepStream* stream, const Type& type) const {
        uint32_t count = type.fixed_length;
        Value array{"{}"};
        if (!type.fixed_length) {
            if (stream)
                stream->ops->read_count(stream, &count);
            array.write = [count](ZepStream* to) {
                zep_write(to, count);
            };
        }
        array.parts_have_indicators = !declared("struct." + type.class_name);
        while (array.parts.size() < count)
            array.parts.push_back(read(stream, {type.letter, type.class_name}));
        return array;
    }

    Value read_class(ZepStream* stream, const std::string& name) const {
        if (const auto fields = declared("struct." + name)) {
            Value structure{"()"};
            for (const Parameter& field : *fields)
                structure.parts.push_back(read(stream, field.type));
            return structure;
        }
        return name == "resultset"    ? read_as<TabularResults::ResultSet>(stream)
               : name == "resultsets" ? read_as<TabularResults::ResultSets>(stream)
                                      : read_as<CORBA_Object>(stream);
    }

    Value read(ZepStream* stream, const Type& type) const {
        if (type.is_array)
            return read_array(stream, type);
        switch (type.letter) {
        case 'E': return read_as<uint8_t>(stream);
        case 'I': return read_as<int16_t>(stream);
        case 'N': return read_as<uint16_t>(stream);
        case 'L': return read_as<int32_t>(stream);
        case 'U':
        case 'Z': return read_as<uint32_t>(stream);
        case 'K': return read_as<int64_t>(stream);
        case 'F': return read_as<float>(stream);
        case 'D':
        case 'Y':
        case 'T': return read_as<double>(stream);
        case 'W': return read_as<MJD::Timestamp>(stream);
        case 'B': return read_as<bool>(stream);
        case 'H': return read_character(stream);
        case 'S': return read_as<ZepString>(stream);
        case 'M':
        case 'O': return read_as<OctetSeq>(stream);
        case 'C': return read_class(stream, type.class_name);
        default: return {};
        }
    }

    static Value text_value(const std::string& text) {
        return {text, [text](ZepStream* to) {
                    zep_write(to, text.c_str());
                }};
    }

    static void answer_with_bytes(ZepStream* stream, bool has_indicators) {
        std::vector<uint8_t> bytes;
        while (stream->code == ZEP_OK)
            bytes.push_back(zep_read<uint8_t>(stream));
        bytes.pop_back(); // That read has failed.
        stream->code = ZEP_OK;
        zep_write(stream, shown(OctetSeq(bytes.data(), static_cast<uint32_t>(bytes.size()))).c_str());
        if (has_indicators)
            zep_write(stream, BooleanSeq());
    }

    // The first parameter and the first value are those of the result.
    void serve_function(ZepStream* stream, const std::string& name, const std::vector<Parameter>& parameters,
                        bool has_indicators) {
        std::vector<Value> seen(1);
        for (size_t at = 1; at < parameters.size(); ++at)
            seen.push_back(name.ends_with("_out" + shown(at)) ? Value{"out"}
                                                              : read(stream, parameters[at].type));
        if (has_indicators) {
            const auto given = zep_read<BooleanSeq>(stream);
            const std::vector<bool*> indicators = indicators_of(seen);
            if (given.length() != seen.size() && given.length() != indicators.size())
                throw CORBA_MARSHAL();
            for (uint32_t at = 0; at < given.length(); ++at)
                *indicators[at] = given[at];
        }
        CORBA_raise_system_exception(stream->code);
        const std::string text = name + Value{"()", {}, {seen.begin() + 1, seen.end()}}.shown();
        zep_read<uint8_t>(stream);
        if (std::exchange(stream->code, ZEP_OK) == ZEP_OK) // Bytes were left over.
            throw CORBA_MARSHAL();
        server_.note(text);

        if (name.starts_with("throw")) {
            stream->ops->begin_exception(stream);
            return Value{"", {}, seen}.write_to(stream);
        }
        const auto first_of = [&](const Type& type) {
            for (size_t at = 1; at < parameters.size(); ++at) {
                if (parameters[at].type == type && seen[at].text != "out")
                    return seen[at];
            }
            return read(nullptr, type);
        };
        const Type& result = parameters[0].type;
        std::vector<Value> reply(parameters.size());
        reply[0] = name.starts_with("echo")  ? first_of(result)
                   : result == Type{'S', ""} ? text_value(text)
                                             : read(nullptr, result);
        for (size_t at = 1; at < parameters.size(); ++at) {
            if (parameters[at].by_reference)
                reply[at] = first_of(parameters[at].type);
        }
        Value{"", {}, reply}.write_to(stream);
        if (has_indicators) {
            const std::vector<bool*> indicators = indicators_of(reply);
            zep_write(stream, static_cast<uint32_t>(indicators.size()));
            for (const bool* indicator : indicators)
                zep_write(stream, *indicator);
        }
    }

    void serve_property(ZepStream* stream, const std::string& name, bool sets) {
        const auto type = declared("property." + name);
        if (!type || type->size() != 1)
            throw CORBA_BAD_OPERATION();
        const std::scoped_lock lock(lock_);
        Value& value = values_.try_emplace(name, read(nullptr, type->front().type)).first->second;
        if (!sets)
            return value.write_to(stream);
        value = read(stream, type->front().type);
        server_.note(name + " = " + value.shown());
    }

    Server& server_;
    const Component& component_;
    std::mutex lock_;
    std::map<std::string, Value> values_;
};

} // namespace

Servant new_witness(Server& server, const Component& component, const User&) {
    return std::bind_front(&Witness::serve, std::make_shared<Witness>(server, component));
}

} // namespace zepd
