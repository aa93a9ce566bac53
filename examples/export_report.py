#!/usr/bin/env python3
"""Opens a report, gives its parameters values and exports it to PDF.

PYTHONPATH=~/.local/lib/varnock examples/export_report.py build/demo/sales.rpt sales.pdf Year=2024
"""
import datetime
import sys

import varnock

READERS = {
    varnock.qvNumberField: float,
    varnock.qvCurrencyField: float,
    varnock.qvDateField: datetime.date.fromisoformat,
}


def main(report_file, pdf_file, *settings):
    report = varnock.Application().OpenReport(report_file)
    report.DisplayProgressDialog = False
    report.DiscardSavedData()
    for name, text in (setting.split('=', 1) for setting in settings):
        parameter = report.ParameterFields[name]
        parameter.SetCurrentValue(READERS.get(parameter.ValueType, str)(text))

    options = report.ExportOptions
    options.FormatType = varnock.qvEFTPortableDocFormat
    options.DestinationType = varnock.qvEDTDiskFile
    options.DiskFileName = pdf_file
    report.Export(False)
    print(f'{pdf_file}: {report.PrintingStatus.NumberOfRecordSelected} records')


if __name__ == '__main__':
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except varnock.Error as error:
        sys.exit(str(error))
