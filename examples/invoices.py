#!/usr/bin/env python3
"""Makes the invoices of a quarter from the database in sales.sql: one for each customer, each on a page of its own.

PYTHONPATH=~/.local/lib/varnock examples/invoices.py build/demo/sales.db invoices.pdf
"""
import sys

import varnock

# Lengths are twips, 1440 to the inch; colours are 0xBBGGRR.
WIDTH = 10080
NAVY, MIST, GREY = 0x5B3A1E, 0xF7F0EA, 0xC0C0C0
FORMULAS = {
    'Amount': '{Orders.Quantity} * {Orders.Price}',
    'Net': 'Sum({@Amount}, {Customers.Id})',
    'Tax': 'Round({@Net} * 0.06, 2)',
    'Due': '{@Net} + {@Tax}',
    'Address': '''(if IsNull({Customers.Name}) then '' else {Customers.Name} + Chr(10)) +
                  (if IsNull({Customers.Street}) then '' else {Customers.Street} + Chr(10)) +
                  (if IsNull({Customers.Town}) then '' else {Customers.Town})''',
    'Number': "'Invoice 2025-1-' + ToText({Customers.Id}, '000')",
}
# Where each column begins, how wide it is, and what it shows.
COLUMNS = [(120, 1400, 'Date', '{Orders.Ordered}'), (1520, 3700, 'Product', '{Orders.Product}'),
           (5220, 1200, 'Quantity', '{Orders.Quantity}'), (6460, 1500, 'Price', '{Orders.Price}'),
           (8060, 1900, 'US dollars', '{@Amount}')]


def style(shown, width, size=10, colour=0, bold=False):
    shown.Font.Size = size
    shown.Font.Bold = bold
    shown.Width = width
    shown.Height = size * 26
    shown.TextColor = colour
    return shown


def add_band(section, left, top):
    band = section.AddBoxObject(left, top, WIDTH, top + 400)
    band.FillColor = MIST
    band.LineStyle = varnock.qvLSNoLine


def lay_out(report):
    report.PaperSize = varnock.qvPaperLetter  # A4 is 334 twips narrower: reduce the margins
    report.LeftMargin = report.RightMargin = 1080
    report.TopMargin = report.BottomMargin = 900
    # Groups by the ID, because two customers can have the same name, or none. The name only sorts the groups.
    report.AddGroup(0, '{Customers.Id}', varnock.qvGCAnyValue, varnock.qvAscendingOrder)
    report.GroupSortFields.Add('Maximum({Customers.Name}, {Customers.Id})', varnock.qvAscendingOrder)
    report.Areas['GF1'].NewPageAfter = True
    for unused in 'RH', 'PH', 'RF':
        report.Sections[unused].Suppress = True
    head, line, totals, page_end = (report.Sections[name] for name in ('GH1', 'D', 'GF1', 'PF'))

    style(head.AddTextObject('Millbrook', 0, 0), WIDTH, 20, NAVY, bold=True)
    style(head.AddTextObject('Fine foods, wholesale. 7 Canal Row, Boston, MA 02110', 0, 480), WIDTH, 9, NAVY)
    style(head.AddFieldObject('{@Address}', 0, 1500), WIDTH, 11).Height = 900
    style(head.AddFieldObject('{@Number}', 0, 3300), WIDTH, 16, NAVY, bold=True)
    style(head.AddTextObject('April 1, 2025', 0, 3750), WIDTH)
    add_band(head, 0, 4400)
    for left, width, heading, field in COLUMNS:
        title = style(head.AddTextObject(heading, left, 4480), width, 10, NAVY, bold=True)
        value = style(line.AddFieldObject(field, left, 70), width)
        if left > 5000:
            title.HorAlignment = value.HorAlignment = varnock.qvRightAlign
        if heading == 'Quantity':
            value.DecimalPlaces = 0
    line.AddLineObject(0, 370, WIDTH, 370).LineColor = GREY

    add_band(totals, 5100, 840)
    for top, label, field in (150, 'Sum', '{@Net}'), (470, 'Sales tax, 6%', '{@Tax}'), (920, 'Please pay', '{@Due}'):
        style(totals.AddTextObject(label, 5220, top), 2500, bold=field == '{@Due}')
        amount = style(totals.AddFieldObject(field, 8060, top), 1900, bold=field == '{@Due}')
        amount.HorAlignment = varnock.qvRightAlign
    style(page_end.AddTextObject('Please pay by April 30 to Canal Row Bank, account 0042 117, and name the number '
                                 'of the invoice.', 0, 0), WIDTH, 9, NAVY)


def main(database, pdf_file):
    report = varnock.Application().NewReport()
    report.DisplayProgressDialog = False
    tables = report.Database.Tables
    for name in 'Customers', 'Orders':
        tables.Add(database, name)
    report.Database.Links.Add(tables['Customers'], tables['Orders'], '{Customers.Id}', '{Orders.CustomerId}')
    report.RecordSelectionFormula = '{Orders.Ordered} in Date(2025, 1, 1) to Date(2025, 3, 31)'
    report.RecordSortFields.Add('{Orders.Ordered}', varnock.qvAscendingOrder)
    for name, text in FORMULAS.items():
        report.FormulaFields.Add(name, text)
    lay_out(report)

    options = report.ExportOptions
    options.FormatType = varnock.qvEFTPortableDocFormat
    options.DestinationType = varnock.qvEDTDiskFile
    options.DiskFileName = pdf_file
    report.Export(False)


if __name__ == '__main__':
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except varnock.Error as error:
        sys.exit(str(error))
