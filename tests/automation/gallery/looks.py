"""Reads how numbers look in exported files. The argument is a file of how they should look, such as "101 bold blue"."""
import re
import subprocess
import sys
import xml.etree.ElementTree as tree

import xlrd

FILE = sys.argv[1]
TEXTS = [line.split() for line in open(FILE, encoding='utf-8')]
LOOKS = {look for _, *looks in TEXTS for look in looks}
# The lines of each side in HTML, and their numbers in workbooks
LINES = {'left': ('1pt solid', 1), 'right': ('3pt double', 6), 'top': ('1pt dashed', 3), 'bottom': ('1pt solid', 1)}


def check(name, seen, can_show):
    for text in TEXTS:
        expected = None if 'hidden' in text else can_show.intersection(text[1:])
        found = seen.get(text[0])
        looks = None if found is None else {look for look, is_shown in found.items() if is_shown}
        if looks != expected:
            print(name, 'shows', *text, 'as', looks)


def aligned(before, behind):
    return {'centred': abs(before - behind) < 2, 'trailing': before > behind + 2}


# In HTML, frames and backgrounds are elements before the text that they contain.
seen, boxes, frames = {}, {}, []
document = tree.parse(FILE + '.html')
rules = dict(re.findall(r'\.(_\d+){(.*?)}', ''.join(document.getroot().itertext())))
marks = {'bold': r'font:\D*700 ', 'italic': 'font:italic', 'underlined': ' underline', 'struck': ' line-through',
         'large': ' 14pt/', 'blue': ';color:#0000ff', 'yellow': 'background:#ffff00', 'shadow': 'shadow:.* #ff0000',
         'centred': 'justify-content:center;text-align:center', 'trailing': 'flex-end;text-align:right',
         **{side: f'border-{side}:{line} #ff0000' for side, (line, _) in LINES.items()}}
for element in document.iter('div'):
    css = ';'.join([*(rules.get(name, '') for name in element.get('class', '').split()), element.get('style', '')])
    place = [float(length) for length in re.findall(r'(?:^|;)(?:left|width|height|top):([\d.]+)pt', css)]
    if len(place) == 4:
        left, width, height, top = place
        box = left, top, -left - width, -top - height
        frames.append((box, css))
        if element.text:
            boxes[element.text] = [abs(round(side)) for side in box]
            css = ''.join(rule for frame, rule in frames if all(map(float.__le__, frame, box)))
            seen[element.text] = {look: re.search(mark, css) for look, mark in marks.items()}
check('HTML', seen, LOOKS)

# In PDF, pdftohtml finds the texts and their fonts. All else is found in a picture with four pixels for each point.
seen = {}
picture, document = (subprocess.run([*command.split(), FILE + '.pdf'], check=True, stdout=subprocess.PIPE).stdout
                     for command in ('pdftoppm -r 144 -aa no -aaVector no', 'pdftohtml -xml -zoom 1 -i -stdout'))
page_width, page_height = map(int, picture.split(maxsplit=3)[1:3])
pixels = picture[-3 * page_width * page_height:]


def has(colour, x, y):
    start = 3 * (page_width * round(2 * y) + round(2 * x))
    return pixels[start:start + 3].hex() == colour


fonts = {font.get('id'): font for font in tree.fromstring(document).iter('fontspec')}
for item in tree.fromstring(document).iter('text'):
    text, font = ''.join(item.itertext()), fonts[item.get('font')]
    x, y, width, height = (int(item.get(name)) for name in ('left', 'top', 'width', 'height'))
    left, top, right, bottom = boxes[text]
    lines = [line / height / 2 for line in range(2 * height + 4)
             if all(has(font.get('color')[1:], at / 2, y + line / 2) for at in range(2 * x + 4, 2 * (x + width) - 4))]
    seen[text] = {
        'bold': item.findall('.//b'), 'italic': item.findall('.//i'), 'large': font.get('size') == '14',
        'underlined': any(line > 0.7 for line in lines), 'struck': any(line < 0.7 for line in lines),
        'blue': font.get('color') == '#0000ff', 'yellow': has('ffff00', right - 9, bottom - 2),
        'left': has('ff0000', left - 2, top), 'right': has('ff0000', right + 1, top) and has('ff0000', right + 3, top),
        'top': has('ff0000', left, top - 2), 'bottom': has('ff0000', left, bottom + 1),
        'shadow': has('ff0000', right - 9, bottom + 3), **aligned(x - left, right - x - width)}
check('PDF', seen, LOOKS)

seen = {}
book = xlrd.open_workbook(FILE + '.xls', formatting_info=True)
for cell in (cell for row in book.sheet_by_index(0).get_rows() for cell in row):
    style = book.xf_list[cell.xf_index]
    font, lines = book.font_list[style.font_index], vars(style.border)
    seen[str(cell.value).removesuffix('.0')] = {
        'bold': font.weight > 400, 'italic': font.italic, 'underlined': font.underline_type, 'struck': font.struck_out,
        'large': font.height == 280, 'blue': book.colour_map[font.colour_index] == (0, 0, 255),
        'yellow': book.colour_map[style.background.pattern_colour_index] == (255, 255, 0),
        'centred': style.alignment.hor_align == 2, 'trailing': style.alignment.hor_align == 3,
        **{side: lines[side + '_line_style'] == line and book.colour_map[lines[side + '_colour_index']] == (255, 0, 0)
           for side, (_, line) in LINES.items()}}
check('The workbook', seen, LOOKS - {'shadow'})

seen = {}
for line in open(FILE + '.txt', encoding='utf-8'):
    for found in re.finditer(r'\S+', line):
        left, _, right, _ = boxes[found[0]]
        seen[found[0]] = aligned(found.start() - left / 6, right / 6 - found.end())
check('The text file', seen, {'centred', 'trailing'})
check('XML', {text: {} for text in tree.parse(FILE + '.xml').getroot().itertext()}, set())
