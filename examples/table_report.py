#!/usr/bin/env python3
"""Makes a report of a table: the orders of each product, and what they come to.

PYTHONPATH=~/varnock/lib/varnock ./table_report.py build/demo/sales.db orders.pdf
"""
import sys

import varnock

# Where each column begins and how wide it is, in twips: 1440 are an inch.
COLUMNS = {'{Orders.Ordered}': (0, 1600), '{Orders.Quantity}': (1700, 1200), '{Orders.Price}': (3000, 1400),
           '{@Amount}': (4500, 1700)}


def main(database, pdf_file):
    report = varnock.Application().NewReport()
    report.DisplayProgressDialog = False
    report.Database.Tables.Add(database, 'Orders')
    report.FormulaFields.Add('Amount', '{Orders.Quantity} * {Orders.Price}')
    product = report.Database.Tables[1].Fields.GetItemByName('Product')
    report.AddGroup(0, product, varnock.qvGCAnyValue, varnock.qvAscendingOrder)
    sections = report.Sections

    title = sections['GH1'].AddFieldObject(product, 0, 100)
    title.Width = 6000
    title.Font.Bold = True
    for field, (left, width) in COLUMNS.items():
        shown = sections['D'].AddFieldObject(field, left, 0)
        shown.Width = width
        if field == '{Orders.Quantity}':
            shown.DecimalPlaces = 0
    left, width = COLUMNS['{@Amount}']
    for name, label in ('GF1', 'Total'), ('RF', 'All products'):
        sections[name].AddTextObject(label, 0, 0)
        total = sections[name].AddSummaryFieldObject('{@Amount}', varnock.qvSTSum, left, 0)
        total.Width = width
        total.Font.Bold = True

    options = report.ExportOptions
    options.FormatType = varnock.qvEFTPortableDocFormat
    options.DestinationType = varnock.qvEDTDiskFile
    options.DiskFileName = pdf_file
    report.Export(False)


if __name__ == '__main__':
    try:
        main(*sys.argv[1:])
    except varnock.Error as error:
        sys.exit(str(error))
