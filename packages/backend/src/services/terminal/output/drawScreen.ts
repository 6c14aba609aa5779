import {
  type BufferInsides,
  insidesOf,
  type LineInsides,
  type StyleInsides,
} from '@tovrel/shared/terminals/emulatorInsides.ts';
import type xterm from '@xterm/headless';

/** As much text as one emulator draws, and another reads, in a few milliseconds. */
const MAX_SCROLLBACK_LENGTH = 200_000;

const PLAIN = '\x1b[m';
/** Only a character moves an emulator on to a wrapped line, and only a wide one also does so from the last column. */
const WRAP = '\u3000\r\x1b[2X';

const CURSOR_SHAPES = { block: 2, underline: 4, bar: 6 };

type Style = xterm.IBufferCell & StyleInsides;

/**
 * Output that shows the emulator's screen and scrollback in a new one of the same size. The emulator's own add-on for
 * that takes many times as long, and forgets links, the region that scrolls and some backgrounds.
 */
export function drawScreen(terminal: xterm.Terminal): string {
  const { cols, rows } = terminal;
  const core = insidesOf(terminal);
  const { buffers } = core;
  const cell = terminal.buffer.normal.getNullCell() as Style;

  function draw({ lines, ybase, x, y, scrollTop, scrollBottom }: BufferInsides): string {
    const drawn: string[] = [];
    let length = 0;
    const last = lines.length - 1;
    for (let index = last; index >= ybase || (index >= 0 && length < MAX_SCROLLBACK_LENGTH); index--) {
      const isContinued = index < last && lines.get(index + 1)!.isWrapped;
      const end = isContinued ? WRAP : index < last ? '\r\n' : '';
      const line = drawLine(lines.get(index)!, isContinued) + end;
      drawn.push(line);
      length += line.length;
    }
    const region =
      scrollTop > 0 || scrollBottom < rows - 1 ? `\x1b[${scrollTop + 1};${scrollBottom + 1}r` : '';
    return drawn.reverse().join('') + region + placeCursor(lines.get(ybase + y)!, x, y);
  }

  function placeCursor(line: LineInsides, x: number, y: number): string {
    const goTo = (column: number) => `\x1b[${y + 1};${column + 1}H`;
    if (x < cols) return goTo(x);
    // Behind the last column it stands only after a character that was written there.
    const column = cols - (line.loadCell(cols - 1, cell).getWidth() || 2);
    return goTo(column) + drawLine(line, true, column);
  }

  function drawLine(line: LineInsides, isContinued: boolean, start = 0): string {
    const filledEnd = line.getNoBgTrimmedLength();
    // A wide character that did not fit has left the last cell empty.
    const textEnd = isContinued ? Math.max(cols - 1, filledEnd) : line.getTrimmedLength();
    const text: string[] = [];
    let [fg, bg, extended, link] = [0, 0, cell.extended, ''];
    for (let column = start; column < textEnd; column++) {
      line.loadCell(column, cell);
      // A narrowed screen may have cut the last wide character in two, which would go to the next line here.
      if (cell.getWidth() === 0 || column + cell.getWidth() > cols) continue;
      if (cell.fg !== fg || cell.bg !== bg || cell.extended !== extended) {
        ({ fg, bg, extended } = cell);
        text.push(switchTo(cell));
        const target = linkOf(cell);
        if (target !== link) text.push(linkTo(target));
        link = target;
      }
      text.push(cell.getChars() || ' ');
    }
    if (link) text.push(linkTo(''));
    if (fg || bg) text.push(PLAIN);
    return text.join('') + (filledEnd > textEnd ? fillLine(line, textEnd) : '');
  }

  /** Draws the backgrounds of cells without text. */
  function fillLine(line: LineInsides, start: number): string {
    let text = '';
    let bg = 0;
    for (let column = start; column < cols; column++) {
      if (line.loadCell(column, cell).bg === bg) continue;
      bg = cell.bg;
      text += `\x1b[${column + 1}G${switchTo(cell)}\x1b[${cols - column}X`;
    }
    return text + PLAIN;
  }

  function linkOf(style: Style): string {
    return (style.hasExtendedAttrs() && core._oscLinkService.getLinkData(style.extended.urlId)?.uri) || '';
  }

  function switchTo(style: Style): string {
    const underline = style.getUnderlineStyle();
    const codes = [
      style.isBold() && 1,
      style.isDim() && 2,
      style.isItalic() && 3,
      underline && `4:${underline}`,
      style.isBlink() && 5,
      style.isInverse() && 7,
      style.isInvisible() && 8,
      style.isStrikethrough() && 9,
      style.isOverline() && 53,
      colorCode(30, style.getFgColorMode(), style.getFgColor()),
      colorCode(40, style.getBgColorMode(), style.getBgColor()),
    ];
    return `\x1b[${['', ...codes.filter(Boolean)].join(';')}m`;
  }

  const { _charsets: charsets, glevel } = core._charsetService;
  const next = core._inputHandler._curAttrData as Style;
  const { cursorStyle, cursorBlink } = core.coreService.decPrivateModes;
  return [
    draw(buffers.normal),
    buffers.active === buffers.alt ? `\x1b[?1049h\x1b[H${draw(buffers.alt)}` : '',
    switchTo(next),
    linkOf(next) && linkTo(linkOf(next)),
    charsets[0] ? '\x1b(0' : '',
    charsets[1] ? '\x1b)0' : '',
    glevel === 1 ? '\x0e' : '',
    cursorStyle ? `\x1b[${CURSOR_SHAPES[cursorStyle] - (cursorBlink ? 1 : 0)} q` : '',
  ].join('');
}

const linkTo = (target: string) => `\x1b]8;;${target}\x1b\\`;

function colorCode(base: 30 | 40, mode: number, color: number): string | number {
  if (mode === 0) return 0;
  if (mode === 1 << 24) return color < 8 ? base + color : base + 52 + color;
  if (mode === 2 << 24) return `${base + 8};5;${color}`;
  return `${base + 8};2;${color >> 16};${(color >> 8) & 255};${color & 255}`;
}
