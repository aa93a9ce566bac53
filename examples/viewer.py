#!/usr/bin/env python3
"""Shows a saved report in browsers, at http://127.0.0.1:8000: its groups at the left, its pages beside them.

PYTHONPATH=~/.local/lib/varnock examples/viewer.py build/demo/sales.rpt [port]
"""
import sys
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qsl, urlsplit

import varnock

# Links in the tree show their pages in the frame with this name.
FRAMES = b"""<!DOCTYPE html><html lang="en"><title>Report</title>
<style>body{margin:0;display:flex;height:100vh}iframe{border:0;flex:4}iframe:first-of-type{flex:1}
@media print{html,body{overflow:hidden}iframe{flex:none;width:101%;height:101%}iframe:first-of-type{display:none}}
</style><style id="paper"></style>
<iframe title="Groups" src="?cmd=tree"></iframe>
<iframe title="Pages" name="VarnockViewerPageFrame" src="?cmd=page&page=1"
onload="paper.textContent = contentDocument.body.innerHTML.match(/@page{.*?}/)"></iframe>"""


# The views of subreports that users have opened. Links use their numbers, because after a refresh, the same point of a
# page may show another subreport.
subreports = {}


def path_of(text):
    return [int(number) for number in text.split('-') if number]


def open_view(engine, group, subreport):
    """Returns the view of a group, or of all pages, in the report or in a subreport that was opened."""
    if not subreport:
        return engine.CreatePageGenerator(group)
    if subreport not in subreports:
        raise ValueError('Open the subreport again from its page.')
    opened = subreports[subreport]
    return opened.CreateSubreportPageGenerator(group) if group else opened


def with_subreports(report):
    yield report
    for section in report.Sections:
        for shown in section.ReportObjects:
            if shown.Kind == varnock.qvSubreportObject:
                yield shown.OpenSubreport()


def refresh(report):
    """Reads the records again, with the current values of all parameters, including those of subreports."""
    values = []
    for field in (field for part in with_subreports(report) for field in part.ParameterFields):
        values += [(field.AddCurrentValue, [field.GetNthCurrentValue(number)])
                   for number in range(1, field.NumberOfCurrentValues + 1)]
        values += [(field.AddCurrentRange, field.GetNthCurrentRange(number))
                   for number in range(1, field.NumberOfCurrentRanges + 1)]
        if not field.NeedsCurrentValue and not field.IsCurrentValueSet:
            values.append((field.SetCurrentValue, [None]))
    report.DiscardSavedData()
    for number, (add, value) in enumerate(values):
        # Leaves out repeated ranges, because the library refuses them.
        if (add, value) not in values[:number]:
            add(*value)


def answer(report, query):
    """Returns the HTML page for a link."""
    command, group, page = query.get('cmd'), path_of(query.get('group', '')), int(query.get('page', 1))
    if not command:
        return FRAMES
    engine = report.PageEngine
    if command == 'tree':
        return engine.RenderTotallerHTML([], 1, len(group) + 1, None, group, True, '/', varnock.qvUISafeArrayType)

    subreport = query.get('in', '')
    if command == 'drill' and 'x' in query:
        opened = engine.CreatePageGenerator(path_of(query['view'])).DrillOnSubreport(
            *(int(query[name]) for name in ('page', 'x', 'y')))
        subreport, group, page = str(len(subreports) + 1), [], 1
        subreports[subreport] = opened
    if command == 'refresh':
        refresh(report)
    view = open_view(engine, [] if command == 'goto' else group, subreport)
    if command == 'last':
        page = view.Pages.Count
    elif command == 'goto':
        page = view.GetPageNumberForGroup(group)
    elif command == 'search':
        # Finds the next page with the text, or else the first one. Fails if no page has it.
        is_found, place = view.FindText(query['text'], varnock.qvForward, page + 1)
        page = place if is_found else view.SearchForText(query['text'], varnock.qvForward, 1)
    base = f'/?in={subreport}' if subreport else '/'
    html = view.Pages[page].RenderHTML(True, varnock.qvToolbarAtTopPageStyle, varnock.qvToolbarRefreshButton
                                       | varnock.qvToolbarSearchBox, base, varnock.qvUISafeArrayType)
    # Reloads the tree, which still shows the old groups.
    return html + b'<script>parent[0].location.reload()</script>' if command == 'refresh' else html


class Viewer(BaseHTTPRequestHandler):
    def do_GET(self):
        try:
            length = int(self.headers.get('Content-Length', 0))
            # Refuses other host names: a web page whose name leads to this address could otherwise read the report
            # through its visitor's browser.
            if self.headers.get('Host', '').partition(':')[0] not in ('127.0.0.1', 'localhost') \
                    or not 0 <= length <= 10_000:
                raise ValueError('This request is refused.')
            form = self.rfile.read(length).decode()
            query = dict(parse_qsl(f'{urlsplit(self.path).query}&{form}', keep_blank_values=True))
            with self.server.turn:
                status, kind, body = 200, 'text/html', answer(self.server.report, query)
        except (varnock.Error, ArithmeticError, KeyError, ValueError) as error:
            status, kind, body = 404, 'text/plain', str(error).encode()
        self.send_response(status)
        self.send_header('Content-Type', kind + '; charset=utf-8')
        self.send_header('Content-Length', str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    do_POST = do_GET


def main(report_file, port=8000):
    # Each connection has a thread, because browsers keep connections open without a request. Only one thread at a time
    # uses the report.
    server = ThreadingHTTPServer(('127.0.0.1', int(port)), Viewer)
    server.turn = threading.Lock()
    server.report = varnock.Application().OpenReport(report_file)
    server.report.DisplayProgressDialog = False
    print(f'http://127.0.0.1:{server.server_port}', flush=True)
    server.serve_forever()


if __name__ == '__main__':
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    main(*sys.argv[1:])
