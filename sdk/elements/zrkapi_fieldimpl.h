// The elements that the library and its applications fill: those of requests and of events to publish, and those of
// messages that arrive as trees. What the schema says of them must outlive them. Elements within others exist once
// something has asked for them, in the order of the asking.
#pragma once

#include <memory>
#include <string_view>
#include <variant>
#include <vector>

#include "zrkapi_ielement.h"
#include "zrkapi_rowmemory.h"

namespace Tarnwell {

namespace qutber {
class BerDecoder;
class BerEncoder;
}  // namespace qutber

class FieldImpl final : public IElement {
public:
    // The elements within a read-only one are read-only too. That is what the application sees; the library fills them.
    explicit FieldImpl(SchemaFieldDefImpl& definition, bool isReadOnly = false);
    ~FieldImpl() override;
    FieldImpl(const FieldImpl&) = delete;
    FieldImpl& operator=(const FieldImpl&) = delete;

    SchemaFieldDefImpl& definition() const override { return d_definition; }
    bool isArray() const override { return d_definition.isArray(); }
    bool isReadOnly() const override { return d_isReadOnly; }
    bool isNull() const override { return !isArray() && numValues() == 0; }
    size_t numValues() const override;
    size_t numElements() const override;

    FieldImpl* findElement(Name name) const override;
    [[nodiscard]] int getElement(IElement** result, Name name) const override;
    [[nodiscard]] int getElement(IElement** result, const char* name) const override;
    [[nodiscard]] int getElementAt(IElement** result, size_t position) const override;
    [[nodiscard]] int getChoice(IElement** result) const override;
    [[nodiscard]] int getValue(Value* result, int datatype, size_t index) const override;
    [[nodiscard]] int getNumber(int* result, size_t index) const override { return getKept<int32_t>(result, index); }
    [[nodiscard]] int getNumber(long long* result, size_t index) const override {
        return getKept<int64_t>(result, index);
    }
    [[nodiscard]] int getNumber(float* result, size_t index) const override { return getKept<float>(result, index); }
    [[nodiscard]] int getNumber(double* result, size_t index) const override { return getKept<double>(result, index); }
    [[nodiscard]] int getValueAsString(const char** result, size_t index) const override;
    [[nodiscard]] int getValueAsElement(IElement** result, size_t index) const override;
    void print(std::ostream& stream, int level, int spacesPerLevel) const override;

    // A simple value as it is kept, for those who know that the index is below numValues(). The visitor gets what
    // the Value would hold, but a text as a view with a NUL behind it.
    Value valueAt(size_t index) const;
    template <class Visitor>
    auto visitValueAt(size_t index, Visitor visitor) const;

    // Make the element within this one where the schema knows it and it doesn't exist yet. In a choice with a
    // selection, that is the answer to every name. The position is the one in the schema.
    [[nodiscard]] int getOrMakeElement(FieldImpl** result, Name name, bool* hasExisted = nullptr);
    [[nodiscard]] int getOrMakeElementByText(FieldImpl** result, const char* name);
    [[nodiscard]] int getOrMakeElementById(FieldImpl** result, int id);
    [[nodiscard]] int getOrMakeElementAt(FieldImpl** result, size_t position);

    // Converts the value to the element's data type. In an array, the index ZRKAPI_ELEMENT_INDEX_END appends it.
    [[nodiscard]] int setValue(Value value, size_t index = 0);
    // What a peer has sent, as it stands: already of the element's type.
    [[nodiscard]] int setDecoded(Value value) { return store(std::move(value), 0); }
    // Makes the element of that name and sets its value. One that exists already is refused and logged, or overwritten.
    [[nodiscard]] int setElement(Name name, Value value, bool overwrite = false);
    static int refuseSecondValue(const SchemaFieldDefImpl& parent, const SchemaFieldDefImpl& member);
    // Leaves no value and no element within, as at first.
    void setNull();

    [[nodiscard]] int setChoice(FieldImpl** result, Name name);
    // Of arrays of sequences or choices. The moved ones come to the end, and the other array is empty then.
    [[nodiscard]] int appendElement(FieldImpl** result);
    void removeLastElement() { fillable<Rows>().removeLast(); }
    [[nodiscard]] int moveValuesFrom(FieldImpl* other);

    // Takes the values of an element of the same definition, and copies of all elements within it, in place of its own.
    void copyFrom(const FieldImpl& other);

    // What BER encoders and decoders call.
    [[nodiscard]] int encodeBer(qutber::BerEncoder* encoder) const;
    [[nodiscard]] int decodeBer(qutber::BerDecoder* decoder);

private:
    friend class FieldEncoder;
    friend class FieldDecoder;

    struct ShortText {
        char characters[15];  // with a NUL
        uint8_t length;
    };
    using Values = std::vector<Value>;

    class Rows;

    // The elements within a sequence or choice. Each has a slot, which is its position in the schema. They lie in
    // pieces of memory that come as they are made, and never move.
    class Elements {
    public:
        Elements() = default;
        ~Elements();
        Elements(const Elements&) = delete;
        Elements& operator=(const Elements&) = delete;

        // Those of a row lie in the memory of its array, unless they have begun on the heap.
        void lieIn(Rows* rows) { d_rows = d_rows || !d_last ? rows : nullptr; }

        size_t size() const { return d_last ? d_last->size : 0; }
        FieldImpl* at(size_t position) const;  // in the order in which they were made
        FieldImpl* find(size_t slot) const;
        FieldImpl* make(size_t slot, size_t numSlots, SchemaFieldDefImpl& definition, bool isReadOnly);

    private:
        static constexpr size_t maxSmall = 32;

        // Its elements follow it.
        struct Piece {
            FieldImpl* elements() { return reinterpret_cast<FieldImpl*>(this + 1); }

            Piece* former = nullptr;
            uint32_t first = 0, end = 0;  // the positions that it has room for

            // Of all elements, in the last piece.
            uint32_t size = 0;
            uint8_t numbers[maxSmall] = {};        // the positions, from 1, by the slots of a small type
            std::unique_ptr<PositionIndex> index;  // the same of a large one
        };

        void addPiece(size_t numSlots);

        Piece* d_last = nullptr;
        Rows* d_rows = nullptr;
    };

    // The sequences or choices of an array.
    class Rows {
    public:
        ~Rows();

        size_t size() const { return d_rows.size(); }
        FieldImpl* at(size_t index) const { return d_rows[index]; }
        FieldImpl* append(const FieldImpl& array);
        void removeLast();
        void takeOver(Rows* other);

        // For the elements of the last row, which is mostly like the one before it.
        void* allocate(size_t size) { return d_memory.allocate(size); }
        size_t usualSize() const { return d_usualSize; }

    private:
        RowMemory d_memory;
        std::vector<FieldImpl*> d_rows;
        size_t d_usualSize = 0;
    };

    const SchemaTypeDefImpl& type() const { return *d_definition.type; }
    bool isChoice() const { return type().datatype == ZRKAPI_DATATYPE_CHOICE; }
    size_t numSlots() const { return isChoice() ? 1 : type().numElements(); }

    bool isSingleValue() const { return d_content.index() <= std::variant_size_v<Value::Base>; }
    bool ownsMemory() const { return d_content.index() >= std::variant_size_v<Value::Base>; }
    template <class Content>
    Content* boxed() const;  // null where the element has other content, or none yet
    template <class Content>
    Content& fillable();  // of an array
    bool hasRows() const { return std::holds_alternative<std::unique_ptr<Rows>>(d_content); }

    // Elements by the position that the schema gives them.
    template <class Key>
    int positionOf(Key key, Key SchemaFieldProperties::*member) const;  // -1 for none
    int positionOf(Name name) const { return isArray() ? -1 : positionOf(name, &SchemaFieldProperties::name); }
    FieldImpl* findAt(int position) const;
    FieldImpl* getOrMakeAt(int position);
    FieldImpl* makeAt(int position);
    FieldImpl* selectAt(int position);  // the same, but another alternative of a choice gives way

    int refuseElement(Name name, const char* text, const char* blank) const;
    int refuseToMake(Name name, const char* text) const;
    int refuseElementOfArray() const;
    static int refuseToStore(const SchemaFieldDefImpl& array, size_t index, size_t numValues);
    int checkIndex(size_t index) const;
    template <class Kept, class Number>
    int getKept(Number* result, size_t index) const;
    int store(Value&& value, size_t index);
    void storeSingle(Value&& value) { storeSingle(value, takeLongText(&value)); }

    // All that storing a single value needs memory for: a text that doesn't lie in the element, else null.
    static std::unique_ptr<std::string> takeLongText(Value* value);
    void storeSingle(const Value& value, std::unique_ptr<std::string> longText);

    SchemaFieldDefImpl& d_definition;
    // Responses consist of many thousands of elements: so none of these takes more than 16 bytes. Those that a Value
    // has come first, and own no memory.
    [[no_unique_address]] std::variant<
        std::monostate, bool, char, int32_t, int64_t, float, double, ShortText, zrkapi_HighPrecisionDatetime, Name,
        const ConstantImpl*, std::unique_ptr<std::string>, std::unique_ptr<Values>, std::unique_ptr<Rows>, Elements>
        d_content;
    static_assert(std::is_same_v<std::variant_alternative_t<std::variant_size_v<Value::Base>, decltype(d_content)>,
                                 std::unique_ptr<std::string>>);
    bool d_isReadOnly;
};

inline FieldImpl* FieldImpl::Elements::at(size_t position) const {
    Piece* piece = d_last;
    while (position < piece->first) piece = piece->former;
    return piece->elements() + (position - piece->first);
}

inline FieldImpl* FieldImpl::Elements::find(size_t slot) const {
    if (!d_last) return nullptr;
    const int position = d_last->index ? d_last->index->find(slot) : d_last->numbers[slot] - 1;
    return position < 0 ? nullptr : at(position);
}

template <class Content>
Content* FieldImpl::boxed() const {
    const auto* const box = std::get_if<std::unique_ptr<Content>>(&d_content);
    return box ? box->get() : nullptr;
}

template <class Content>
Content& FieldImpl::fillable() {
    auto& box = std::get<std::unique_ptr<Content>>(d_content);
    if (!box) box = std::make_unique<Content>();
    return *box;
}

template <class Kept, class Number>
int FieldImpl::getKept(Number* result, size_t index) const {
    const Kept* const kept = std::get_if<Kept>(&d_content);
    if (!kept || index != 0) return IElement::getNumber(result, index);
    *result = *kept;
    return 0;
}

template <class Visitor>
auto FieldImpl::visitValueAt(size_t index, Visitor visitor) const {
    const auto show = [&]<class Held>(const Held& held) {
        if constexpr (std::is_same_v<Held, ShortText>) {
            return visitor(std::string_view(held.characters, held.length));
        } else if constexpr (std::is_same_v<Held, std::unique_ptr<std::string>>) {
            return visitor(std::string_view(*held));
        } else if constexpr (std::is_same_v<Held, std::string>) {
            return visitor(std::string_view(held));
        } else if constexpr (std::is_copy_constructible_v<Held>) {
            return visitor(held);
        } else {
            return visitor(std::monostate());
        }
    };
    const Values* const values = boxed<Values>();
    return values ? std::visit(show, (*values)[index]) : std::visit(show, d_content);
}

// Programs and peers mostly fill elements in the order of the schema: then there is nothing to search.
template <class Key>
int FieldImpl::positionOf(Key key, Key SchemaFieldProperties::*member) const {
    const size_t next = numElements();
    const auto& known = type().elements();
    return next < known.size() && (*known[next]).*member == key ? static_cast<int>(next) : type().findPosition(key);
}

}  // namespace Tarnwell
