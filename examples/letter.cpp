// Writes a letter to each customer in the database of sales.sql, with their orders in 2025: one letter per
// page, on paper with a letterhead. docs/layout.md explains the layout.
//
//     g++ -std=c++20 examples/letter.cpp $(pkg-config --cflags --libs varnock) -o letter
//     ./letter build/demo/sales.db letters.pdf
#include <varnock.h>

#include <algorithm>
#include <iostream>

using namespace varnock::host;

namespace {

// Lengths are twips, 1440 to the inch; colours are 0xBBGGRR.
constexpr int margin = 3000, lineWidth = 7080;
constexpr int navy = 0x5B3A1E, mist = 0xF7F0EA;

// Adds a text of words and {fields}, which grows with its contents.
TextObject write(Section section, int top, std::initializer_list<std::string> pieces) {
    const auto isField = [](const std::string& piece) { return piece.starts_with('{'); };
    std::string words;
    for (const auto& piece : pieces) words += isField(piece) ? "" : piece;
    const TextObject text = section.AddTextObject(words, margin, top);
    text.Width(lineWidth).CanGrow(true).Font().Size(11);

    // Counts characters and not bytes: "é" has two bytes, of which only the first begins a character.
    const auto beginsCharacter = [](char byte) { return (byte & 0xC0) != 0x80; };
    int position = 1;
    for (const auto& piece : pieces) {
        if (isField(piece)) text.FieldElements().Add(position, piece);
        position +=
            isField(piece) ? 2 : std::ranges::count_if(piece, beginsCharacter);  // a field counts as "[]"
    }
    for (const FieldElement field : text.FieldElements()) field.Font().Size(11);
    return text;
}

void addLetterhead(Section paper) {
    paper.UnderlaySection(true);  // the letter is printed over it
    paper.AddBoxObject(0, 0, 2500, 13900).FillColor(mist).LineStyle(qvLSNoLine);
    const auto print = [&](const char* words, int top, double size) {
        const TextObject text = paper.AddTextObject(words, 250, top);
        text.Width(2200).CanGrow(true).TextColor(navy).Font().Size(size);
        return text;
    };
    print("Millbrook", 300, 20).Font().Bold(true);
    print("Fine foods, wholesale", 780, 9);
    print("Millbrook Foods Ltd.\n7 Canal Row\nBoston, MA 02110\n\n+1 617 555 0142\norders@millbrook.example",
          12300, 8);
}

void addOrders(Section headings, Section order, Section total) {
    struct Column {
        const char *heading, *field;
        int left, width;
        QVAlignment alignment;
    };
    const Column date{"Date", "{Orders.Ordered}", margin, 1400, qvLeftAlign};
    const Column product{"Product", "{Orders.Product}", margin + 1400, 3900, qvLeftAlign};
    const Column amount{"US dollars", "{@Amount}", margin + 5300, 1780, qvRightAlign};
    for (const auto& [heading, field, left, width, alignment] : {date, product, amount}) {
        const TextObject text = headings.AddTextObject(heading, left, 200);
        text.Width(width).HorAlignment(alignment).TextColor(navy).Font().Bold(true);
        order.AddFieldObject(field, left, 30).Width(width).HorAlignment(alignment);
    }
    headings.AddLineObject(margin, 460, margin + lineWidth, 460).LineColor(navy);
    total.AddLineObject(margin, 40, margin + lineWidth, 40).LineColor(navy);
    total.AddSummaryFieldObject("{@Amount}", qvSTSum, amount.left, 90).Width(amount.width).Font().Bold(true);
}

void layOut(Report report) {
    report.PaperSize(qvPaperLetter).LeftMargin(1080).RightMargin(1080).TopMargin(900).BottomMargin(720);
    // Groups by the ID, because two customers can have the same name, or none. The name only sorts the
    // groups.
    report.AddGroup(0, "{Customers.Id}", qvGCAnyValue, qvAscendingOrder);
    report.GroupSortFields().Add("Maximum({Customers.Name}, {Customers.Id})", qvAscendingOrder);
    for (const char* unused : {"RH", "RF", "PF"}) report.Sections().Item(unused).Suppress(true);
    addLetterhead(report.Sections().Item("PH"));

    // Uses a separate section for whatever is below a text that grows, which would print over it, and for
    // whatever only some letters have.
    const Sections header = report.Areas().Item("GH1").Sections();
    const Sections footer = report.Areas().Item("GF1").Sections();
    const Section letter = header[1], headings = header.Add();
    const Section total = footer[1], offer = footer.Add(), end = footer.Add();

    write(letter, 1500, {"{@Address}"});
    write(letter, 2900, {"January 9, 2026"});
    write(letter, 3500, {"Dear customer,"});
    const TextObject body = write(
        letter, 3950,
        {"Thank you for a good year. In 2025 you sent us ", "{@Orders}", ", which came to ", "{@Sales}",
         " US dollars. This is what our books say. If yours say otherwise, please tell us by the end of "
         "January."});
    for (const FieldElement field : body.FieldElements()) field.Font().Bold(true);
    addOrders(headings, report.Sections().Item("D"), total);
    write(offer, 200,
          {"You are one of our largest customers. That is why we take 3% off every order that you send us "
           "in 2026."});
    offer.ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType,
                           "Sum({@Amount}, {Customers.Id}) < 15000");
    write(end, 200, {"With kind regards,"});
    write(end, 600, {"Ines Falk"}).TextColor(navy).Font().Name("Times New Roman").Size(20).Italic(true);
    write(end, 1150, {"Customer accounts"});
    report.Areas().Item("GF1").NewPageAfter(true);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3) throw std::runtime_error("usage: letter <database file> <PDF file>");
    const Report report = Application().NewReport();
    const DatabaseTables tables = report.Database().Tables();
    for (const char* name : {"Customers", "Orders"}) tables.Add(argv[1], name);
    report.Database().Links().Add(tables[1], tables[2], "{Customers.Id}", "{Orders.CustomerId}");
    report.RecordSelectionFormula("Year({Orders.Ordered}) = 2025");
    report.RecordSortFields().Add("{Orders.Ordered}", qvAscendingOrder);
    report.FormulaFields().Add("Amount", "{Orders.Quantity} * {Orders.Price}");
    report.FormulaFields().Add("Address",
                               "(if IsNull({Customers.Name}) then '' else {Customers.Name} + Chr(10)) + "
                               "(if IsNull({Customers.Street}) then '' else {Customers.Street} + Chr(10)) + "
                               "(if IsNull({Customers.Town}) then '' else {Customers.Town})");
    report.FormulaFields().Add("Orders", "ToText(Count({Orders.Id}, {Customers.Id}), '0') + ' orders'");
    report.FormulaFields().Add("Sales", "ToText(Sum({@Amount}, {Customers.Id}))");
    layOut(report);
    report.ExportOptions()
        .FormatType(qvEFTPortableDocFormat)
        .DestinationType(qvEDTDiskFile)
        .DiskFileName(argv[2]);
    report.Export(false);
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
