"""What Python hosts rely on: values, objects and error messages. The argument is a database like that of the demo."""
import concurrent.futures
import contextlib
import ctypes
import datetime
import http.client
import importlib.util
import inspect
import itertools
import multiprocessing
import os
import pathlib
import pickle
import re
import rlcompleter
import socket
import subprocess
import sys
import tempfile
import threading
import typing
import unittest
import unittest.mock
import urllib.parse

import varnock

PROJECT = pathlib.Path(__file__).parents[3]
VIEWER = PROJECT / 'examples/viewer.py'


def export_text(condition):
    report = varnock.Application().NewReport()
    report.DisplayProgressDialog = False
    report.Database.Tables.Add(database, 'Orders')
    report.Sections['D'].AddFieldObject('{Orders.Id}', 0, 0)
    report.RecordSelectionFormula = condition
    with tempfile.TemporaryDirectory() as folder:
        options = report.ExportOptions
        options.FormatType = varnock.qvEFTText
        options.DestinationType = varnock.qvEDTDiskFile
        options.DiskFileName = os.path.join(folder, 'orders.txt')
        report.Export(False)
        with open(options.DiskFileName, encoding='utf-8') as file:
            return file.read().split()


class PythonHost(unittest.TestCase):
    def setUp(self):
        self.report = varnock.Application().NewReport()
        self.report.Database.Tables.Add(database, 'Orders')

    def parameter(self, type_):
        parameter = self.report.ParameterFields.Add('Given', type_)
        self.report.RecordSelectionFormula = '{?Given} = {?Given}'
        return parameter

    def test_collections_are_walked_counted_and_indexed(self):
        sections = self.report.Sections
        found = list(sections)
        self.assertEqual(len(sections), 5)
        self.assertEqual(found, [sections[number] for number in range(1, 6)])
        self.assertEqual({found[2]: 'details'}[sections['D']], 'details')
        self.assertNotEqual(sections['D'], sections['PH'])
        self.assertEqual(self.report.FormulaFields.Add('Sound', '1 + 1'), self.report.FormulaFields['Sound'])
        self.assertEqual(self.report.Database.Tables['Orders'].Name, 'Orders')

    def test_in_tells_whether_a_collection_has_an_item(self):
        self.parameter(varnock.qvNumberField)
        sections, tables = self.report.Sections, self.report.Database.Tables
        for collection, there, missing in ((self.report.ParameterFields, 'Given', 'given name'), (sections, 'D', 'X'),
                                           (sections, sections[1], self.report), (tables, 'Orders', 'Order'),
                                           (tables[1].ConnectionProperties, 'Data File', 'Password')):
            with self.subTest(there=there):
                self.assertEqual((there in collection, missing in collection), (True, False))
        with self.assertRaises(KeyError):
            sections['X']

    def test_loops_may_add_to_a_collection_and_delete_from_it(self):
        details = self.report.Sections['D']
        for place in range(3):
            details.AddTextObject('Value', place * 1000, 0)
        for value in details.ReportObjects:
            details.AddTextObject('Label', value.Left, 300)
        self.assertEqual(len(details.ReportObjects), 6)
        for item in details.ReportObjects:
            details.DeleteObject(item)
        self.assertEqual(len(details.ReportObjects), 0)

    def test_files_may_be_paths(self):
        with tempfile.TemporaryDirectory() as folder:
            file = pathlib.Path(folder, 'Größe.rpt')
            self.report.Save(file)
            varnock.Application().OpenReport(file).ExportOptions.DiskFileName = file

    def test_each_described_member_is_seen(self):
        described = 0
        for file in PROJECT.glob('src/automation/**/*.interfaces'):
            for name, members in re.findall(r'^dual I(\w+).*\n((?:[ #].*\n|\n)*)', file.read_text(), re.M):
                for member in re.findall(r'^ +(?:(?:get|put|putref|method) +)+\S+ +([A-Z]\w+)', members, re.M):
                    self.assertIn(member, dir(getattr(varnock, name)), name)
                    described += 1
        self.assertGreater(described, 600)
        self.assertIn('twips', varnock.Section.Height.__doc__)
        self.assertIn('QVLineStyle', varnock.FieldObject.LeftLineStyle.__doc__)

    def test_members_return_the_types_in_their_hints(self):
        self.report.AddGroup(0, '{Orders.Product}', varnock.qvGCAnyValue, varnock.qvAscendingOrder)
        footer = self.report.Sections['RF']
        objects = [footer.AddFieldObject('{Orders.Id}', 0, 0), footer.AddTextObject('Text', 0, 0),
                   footer.AddLineObject(0, 0, 100, 0), footer.AddCrossTabObject(0, 0),
                   footer.AddGraphObject(varnock.qvDetailGraph, 0, 0), self.report]
        walked = set()
        while objects:
            answered = objects.pop()
            type_ = type(answered)
            if type_ in walked:
                continue
            walked.add(type_)
            objects += answered if isinstance(answered, varnock.Collection) else []
            for name, member in inspect.getmembers(type_, inspect.isdatadescriptor):
                answer = None
                with contextlib.suppress(AttributeError, varnock.Error):
                    answer = getattr(answered, name) if name[0] != '_' else None
                if answer is None:
                    continue
                told = typing.get_type_hints(member.fget, localns={'varnock': varnock})['return']
                if told is not typing.Any:
                    self.assertIsInstance(answer, typing.get_origin(told) or told, f'{type_.__name__}.{name}')
                objects += [answer] * isinstance(answer, varnock.Object)
        self.assertGreater(len(walked), 30)
        self.assertNotIn(varnock.Object, walked)

    def test_logs_and_completion_run_nothing(self):
        section = self.report.Sections['D']
        self.assertEqual(repr(section), f"<varnock.Section '{section.Name}'>")
        self.assertEqual(repr(section.AddTextObject('x', 0, 0).Kind), '<QVObjectKind.qvTextObject: 2>')
        completer = rlcompleter.Completer({'report': self.report})
        self.assertIn('report.ReadRecords(', completer.complete('report.Read', 0))
        self.assertEqual(completer.complete('report.SQLQ', 0), 'report.SQLQueryString')

    def test_a_walk_over_pages_that_can_not_be_made_fails(self):
        self.report.FormulaFields.Add('Wrong', '1 / ({Orders.Id} - {Orders.Id})')
        self.report.Sections['D'].AddFieldObject('{@Wrong}', 0, 0)
        with self.assertRaisesRegex(varnock.Error, 'Division by zero'):
            list(self.report.PageEngine.CreatePageGenerator([]).Pages)

    def test_values_keep_their_types(self):
        moment = datetime.datetime(2025, 3, 4, 5, 6, 7)
        for type_, given, expected in (
                (varnock.qvStringField, 'Café 東京 😀', 'Café 東京 😀'),
                (varnock.qvNumberField, 2**40, 2.0**40),
                (varnock.qvBooleanField, True, True),
                (varnock.qvDateField, datetime.date(1850, 1, 2), datetime.datetime(1850, 1, 2)),
                (varnock.qvTimeField, moment.time(), moment.time()),
                (varnock.qvTimeField, datetime.time.max, datetime.time(23, 59, 59)),
                (varnock.qvDateTimeField, datetime.datetime(2025, 3, 4, 23, 59, 59, 999999),
                 datetime.datetime(2025, 3, 4, 23, 59, 59)),
                (varnock.qvDateTimeField, moment, moment),
                (varnock.qvDateTimeField, moment.replace(year=1850), moment.replace(year=1850))):
            with self.subTest(given=given):
                parameter = self.parameter(type_)
                parameter.AddCurrentValue(given)
                answered = parameter.GetNthCurrentValue(1)
                self.assertEqual((type(answered), answered), (type(expected), expected))
                self.report.RecordSelectionFormula = ''
                self.report.ParameterFields.Delete('Given')

    def test_members_answer_several_values(self):
        parameter = self.parameter(varnock.qvNumberField)
        parameter.DiscreteOrRangeKind = varnock.qvRangeValue
        parameter.AddCurrentRange(start=1, end=5.5, rangeInfo=varnock.qvRangeIncludeLowerBound)
        self.assertEqual(parameter.GetNthCurrentRange(1), (1, 5.5, varnock.qvRangeIncludeLowerBound))
        self.assertEqual(self.report.FormulaFields.Add('Sound', '1 + 1').Check(), (True, ''))

        for field in '{Orders.Id}', '{Orders.Product}':
            self.report.Sections['D'].AddFieldObject(field, 0, 0)
        self.report.RecordSelectionFormula = '{Orders.Id} in [10001, 10003]'
        self.report.ReadRecords()
        rows, count = self.report.GetNextRows(0, 2)
        self.assertEqual((count, [row[0] for row in rows]), (2, [10001, 10003]))

    def test_properties_with_arguments_are_read_and_written(self):
        field = self.report.Sections['D'].AddFieldObject('{Orders.Id}', 0, 0)
        field.ConditionFormula[varnock.qvColorConditionFormulaType] = 'qvRed'
        self.assertEqual(field.ConditionFormula(varnock.qvColorConditionFormulaType), 'qvRed')
        self.assertEqual(field.ConditionFormula[varnock.qvFontStyleConditionFormulaType], '')
        field.Font.Size = 12.5
        self.assertEqual(field.Font.Size, 12.5)

    def test_tables_are_written_as_they_are_read(self):
        self.report.AddGroup(0, '{Orders.Product}', varnock.qvGCAnyValue, varnock.qvAscendingOrder)
        group = self.report.Areas['GH1']
        group.SortDirection = varnock.qvSpecifiedOrder
        groups = [['Hot', 'Cold', 'Other'], ['{Orders.Product} = "Tea"', '{Orders.Product} = "Ice"', 'True']]
        group.SpecifiedGroups = groups
        self.assertEqual(group.SpecifiedGroups, groups)

    def test_pages_are_bytes(self):
        page = self.report.PageEngine.CreatePageGenerator([]).Pages[1]
        html = page.RenderHTML(False, varnock.qvPlainPageStyle, 1, '', varnock.qvUISafeArrayType)
        self.assertTrue(html.startswith(b'<!DOCTYPE html>'))

    def test_threads_in_one_report_at_once_are_refused(self):
        class Reports(varnock.Application):
            """Any thread may call an application of this class, as it may call one of the library's own."""

        application = Reports()

        def export(_):
            application.NewReport()
            try:
                self.report.DiscardSavedData()
                self.report.PageEngine.CreatePageGenerator([]).Export(varnock.qvUISafeArrayType)
                return 'made'
            except varnock.Error as error:
                return str(error)

        self.report.ExportOptions.FormatType = varnock.qvEFTCommaSeparatedValues
        with concurrent.futures.ThreadPoolExecutor(4) as threads:
            answers = set(threads.map(export, range(1000)))
        self.assertLessEqual(
            answers, {'made', 'Another thread uses the report. Open one for each request, or guard it by a lock.'})

    def test_an_object_dropped_during_a_call_of_another_thread_is_released_after_it(self):
        engines = [self.report.PageEngine]
        pointer = engines[0]._pointer
        varnock._add_reference(pointer)

        def call():
            collector = threading.Thread(target=engines.clear)
            collector.start()
            collector.join()
            self.assertEqual(varnock._add_reference(pointer), 3)

        self.report._turn.run(call)
        self.assertEqual((varnock._release(pointer), varnock._release(pointer)), (1, 0))

    def test_releasing_an_object_waits_for_no_other_thread(self):
        engines = [self.report.PageEngine]
        collector = threading.Thread(target=engines.clear)
        with self.report._turn.memory:
            collector.start()
            collector.join(10)
            self.assertFalse(collector.is_alive())
        self.assertEqual(self.report.Sections.Count, 5)

    def test_sqlite_counts_its_memory_so_that_hosts_can_limit_it(self):
        self.assertGreater(ctypes.CDLL('libsqlite3.so.0').sqlite3_memory_used(), 0)

    @unittest.mock.patch('sys.unraisablehook', lambda _: None)
    def test_a_call_that_a_handler_of_a_signal_ends_leaves_the_report_to_other_threads(self):
        sections = self.report.Sections
        for last_step in range(100):
            steps = itertools.count()

            def step(_, event, __):
                """Raises where handlers of signals do: when a function begins, and when it has answered."""
                if event != 'c_call' and next(steps) == last_step:
                    raise KeyboardInterrupt

            try:
                sys.setprofile(step)
                sections[1]
            except KeyboardInterrupt:
                pass
            sys.setprofile(None)
            with concurrent.futures.ThreadPoolExecutor(1) as other:
                self.assertEqual(other.submit(lambda: sections.Count).result(60), 5)

    def test_threads_may_give_one_font_to_reports_of_their_own(self):
        font = self.report.Sections['D'].AddTextObject('', 0, 0).Font
        font.Name, font.Size, font.Bold = 'Courier New', 12.5, True

        def give(_):
            text = varnock.Application().NewReport().Sections['D'].AddTextObject('', 0, 0)
            text.Font = font
            return text.Font.Name, text.Font.Size, text.Font.Bold

        with concurrent.futures.ThreadPoolExecutor(8) as threads:
            self.assertEqual(set(threads.map(give, range(400))), {('Courier New', 12.5, True)})

    def test_the_example_of_a_viewer_answers_its_links(self):
        spec = importlib.util.spec_from_file_location('viewer', VIEWER)
        viewer = importlib.util.module_from_spec(spec)
        # Python would otherwise leave compiled code among the examples.
        sys.dont_write_bytecode = True
        spec.loader.exec_module(viewer)
        self.report.AddGroup(0, '{Orders.Product}', varnock.qvGCAnyValue, varnock.qvAscendingOrder)
        self.report.Sections['D'].AddFieldObject('{Orders.Product}', 0, 0)
        subreport = self.report.Sections['RH'].AddSubreportObject('Names', 0, 0).OpenSubreport()
        subreport.Database.Tables.Add(database, 'Customers')
        subreport.Sections['RH'].AddTextObject('All customers', 0, 0)
        subreport.ParameterFields.Add('Least', varnock.qvNumberField).SetCurrentValue(0)
        subreport.RecordSelectionFormula = '{Customers.Id} > {?Least}'
        given = self.parameter(varnock.qvNumberField)
        given.EnableMultipleValues, given.DiscreteOrRangeKind = True, varnock.qvDiscreteAndRangeValue
        for year in 2025, 2025, 2026:
            given.AddCurrentValue(year)
        self.report.ParameterFields.Add('Nothing', varnock.qvNumberField).SetCurrentValue(None)
        self.report.RecordSelectionFormula = '2026 in {?Given} and IsNull({?Nothing})'
        for link, expected in (('', 'VarnockViewerPageFrame'), ('cmd=tree', 'cmd=goto&amp;group=6'),
                               ('cmd=drill&group=1', 'Assam'), ('cmd=goto&group=6', 'Wildflower'),
                               ('cmd=last', 'Wildflower'), ('cmd=refresh', 'Arabica'),
                               ('cmd=drill&view=&page=1&x=100&y=100', 'All customers'),
                               ('cmd=refresh&in=1', 'All customers'),
                               ('cmd=search&page=1&text=Wildflower', 'Wildflower')):
            with self.subTest(link=link):
                self.assertIn(expected, viewer.answer(self.report, dict(urllib.parse.parse_qsl(link, True))).decode())

    def test_the_example_of_a_viewer_serves_on_whatever_browsers_do(self):
        self.report.Sections['D'].AddFieldObject('{Orders.Product}', 0, 0)
        with tempfile.TemporaryDirectory() as folder:
            file = os.path.join(folder, 'orders.rpt')
            self.report.Save(file)
            # The viewer must end with these tests, even if they crash.
            command = ['setpriv', '--pdeathsig', 'KILL', sys.executable, VIEWER, file, '0']
            with subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True) as viewer:
                try:
                    place = urllib.parse.urlsplit(viewer.stdout.readline().strip())
                    with socket.create_connection((place.hostname, place.port)):
                        for query, headers, expected in (
                                ('cmd=page&page=1' + 400 * '0', {}, 404), ('cmd=page&group=7', {}, 404),
                                ('cmd=search&text=nowhere', {}, 404), ('cmd=search&text=', {}, 200),
                                ('', {'Host': f'evil.example:{place.port}'}, 404), ('', {'Content-Length': -1}, 404)):
                            with self.subTest(query=query[:30], headers=headers):
                                browser = http.client.HTTPConnection(place.netloc, timeout=60)
                                browser.request('GET', f'/?{query}', headers=headers)
                                self.assertEqual(browser.getresponse().status, expected)
                finally:
                    viewer.kill()

    def test_members_have_their_names_in_any_letters_of_case(self):
        section = self.report.sections['D']
        section.height = 333
        self.assertEqual(section.addTextObject('', 0, 0).TOP, 0)
        self.assertEqual(section.Height, 333)

    def test_colours_have_the_numbers_of_other_hosts(self):
        text = self.report.Sections['D'].AddTextObject('', 0, 0)
        text.BackColor = 0xFF
        text.BackColor = 0xFFFFFFFF
        self.assertEqual(text.BackColor, -1)

    def test_naming_a_method_runs_nothing(self):
        self.report.Sections['D'].AddFieldObject('{Orders.Id}', 0, 0)
        self.report.ReadRecords()
        self.report.DiscardSavedData
        self.assertTrue(self.report.HasSavedData)

    def test_hosts_keep_their_own_names(self):
        names = {'datetime': datetime.datetime, 'c': 5}
        exec('from varnock import *', names)
        self.assertEqual((names['datetime'], names['c']), (datetime.datetime, 5))
        self.assertIs(names['qvPaperA4'], varnock.qvPaperA4)

    def test_hosts_make_values_of_parameters(self):
        values, value = varnock.ParameterValues(), varnock.ParameterValue()
        value.StartValue = 'West'
        values.Add(value)
        self.assertEqual([each.StartValue for each in values], ['West'])

    @unittest.skipIf('tsan' in os.environ.get('LD_PRELOAD', ''), 'the thread sanitizer lets no child have threads')
    def test_forked_processes_report_at_once(self):
        conditions = [f'{{Orders.Id}} = {number}' for number in range(10001, 10009)]
        expected = [export_text(condition) for condition in conditions]
        with multiprocessing.get_context('fork').Pool(4) as pool:
            self.assertEqual(pool.map_async(export_text, conditions, 1).get(60), expected)

    @unittest.skipIf(sys.version_info >= (3, 13), 'its interpreters have another module')
    def test_applications_in_one_process_do_not_disturb_each_other(self):
        """Under Apache, for example, each application has an interpreter of its own."""
        answer = subprocess.check_output([sys.executable, '-c', """if True:
            import os, _xxsubinterpreters as interpreters
            one, other = (interpreters.create(isolated=False) for _ in range(2))
            interpreters.run_string(one, 'import varnock; application = varnock.Application()')
            interpreters.run_string(other, 'import ctypes')
            interpreters.run_string(one, 'application.NewReport()')
            os.write(1, b'made')
            os._exit(0)"""], timeout=60)
        self.assertEqual(answer, b'made')

    def test_without_fonts_only_drawn_pages_fail(self):
        self.report.Sections['D'].AddFieldObject('{Orders.Id}', 0, 0).Font.Name = 'Georgia'
        view = 'PageEngine.CreatePageGenerator([])'
        steps = {'PrintOutEx(False, 1, False, 1, 1, "orders.pdf")': 'fonts-liberation',
                 f'{view}.Pages[1].RenderEPF(qvUISafeArrayType)': '^$',
                 f'{view}.Export(qvUISafeArrayType)': '^$',
                 'Save("again.rpt")': '^$'}
        with tempfile.TemporaryDirectory() as folder:
            self.report.Save(os.path.join(folder, 'orders.rpt'))
            settings = pathlib.Path(folder, 'fonts.conf')
            settings.write_text('<fontconfig/>', encoding='utf-8')
            for step, message in steps.items():
                program = f"""from varnock import *
report = Application().OpenReport('orders.rpt')
report.ExportOptions.FormatType = qvEFTCommaSeparatedValues
report.{step}"""
                answer = subprocess.run(
                    [sys.executable, '-c', program], cwd=folder, env={**os.environ, 'FONTCONFIG_FILE': str(settings)},
                    stderr=subprocess.PIPE, text=True, timeout=60, check=False)
                self.assertRegex(answer.stderr, message, step)
            again = varnock.Application().OpenReport(os.path.join(folder, 'again.rpt'))
            self.assertEqual(again.Sections['D'].ReportObjects[1].Font.Name, 'Georgia')

    def test_mistakes_are_explained(self):
        report = self.report
        footer = report.Sections['RF']
        subreport = footer.AddSubreportObject('Gone', 0, 0)
        gone = subreport.OpenSubreport()
        footer.DeleteObject(subreport)
        elsewhere = datetime.datetime(2025, 6, 1, tzinfo=datetime.timezone.utc)
        for mistake, kind, text in (
                (lambda: report.Titel, AttributeError, "no attribute 'Titel'"),
                (lambda: setattr(report, 'Titel', ''), AttributeError, "no attribute 'Titel'"),
                (lambda: report.Sections['D'].AddTextObject('', None, 0), varnock.Error, 'argument is missing'),
                (lambda: setattr(report.ExportOptions, 'FormatType', 999), varnock.Error,
                 '999 is not a value of QVExportFormatType'),
                (lambda: report.PrintOut(False, 0), varnock.Error, 'Between 1 and 65535 copies'),
                (lambda: report.ExportOptions.ExchangePassword, AttributeError, 'that can be read'),
                (lambda: varnock.Report(), TypeError, 'begin with varnock.Application'),
                (lambda: setattr(report, 'NumberOfGroup', 1), AttributeError, "can't be written$"),
                (lambda: setattr(report.RunningTotalFields.Add('X'), 'SummarizedField', ''), AttributeError,
                 'SetSummarizedField can be called'),
                (lambda: report.Export(prompt=False), TypeError, "keyword argument 'prompt'"),
                (lambda: report.Export(True, promptUser=False), TypeError, "multiple values for argument 'promptUser'"),
                (lambda: report.Save(object()), TypeError, "doesn't accept .* object"),
                (lambda: report.Save(), TypeError, 'missing .* argument'),
                (lambda: report.Save(os.fsdecode(b'M\xfcller.rpt')), varnock.Error, 'not UTF-8'),
                (lambda: report.Save('other.txt\0.rpt'), varnock.Error, 'null character'),
                (lambda: report.Sections.Item(None), varnock.Error, 'Item: .* wrong type'),
                (lambda: setattr(report.Sections['D'], 'Height', None), varnock.Error, 'Height: An argument is missing'),
                (lambda: report.FormulaFields['X'], varnock.Error, 'Nothing here is called "X"'),
                (lambda: report.Database.Tables['X'], varnock.Error, 'Nothing here is called "X"'),
                (lambda: report.Database.Links.Add(None, None, '', '', varnock.qvJTEqual, varnock.qvLTLookupParallel,
                                                   False, 0), varnock.Error, 'A table is missing'),
                (lambda: setattr(report.Sections['D'], 'Name', report.Sections['PH'].Name), varnock.Error,
                 'all other parts'),
                (lambda: report.Sections['D'].ConditionFormula['X'], varnock.Error, 'types such as .*"Suppress"'),
                (lambda: report.AddGroup(0, '{Orders.Product}', varnock.qvGCMonthly, varnock.qvAscendingOrder),
                 varnock.Error, 'Use qvGCAnyValue for texts'),
                (lambda: report.Areas['X'], varnock.Error, 'There is no such area.'),
                (lambda: report.DeleteGroup(0), varnock.Error, 'Groups are numbered from 1'),
                (lambda: report.Sections['RF'].AddSummaryFieldObject('{Orders.Price}', varnock.qvSTDWeightedAvg, 0, 0),
                 varnock.Error, 'such as the weights'),
                (lambda: gone.ReportTitle, varnock.Error, 'The report no longer exists'),
                (lambda: report.ParameterFields.Add('At', varnock.qvDateTimeField).SetCurrentValue(elsewhere),
                 varnock.Error, 'no time zone'),
                (lambda: report.Sections['X'], varnock.Error, 'There is no such section.')):
            with self.subTest(text=text), self.assertRaisesRegex(kind, text):
                mistake()
        with self.assertRaises(varnock.Error) as refused:
            report.Sections['X']
        # Errors are pickled when they come from a pool of processes.
        error = pickle.loads(pickle.dumps(refused.exception))
        self.assertEqual((error.result, str(error)), (0x8002000B, str(refused.exception)))


database = sys.argv.pop()
unittest.main()
