import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  LineInsides,
  OpenEmulatorInsides,
  PlainRendererInsides,
} from '@tovrel/shared/terminals/emulatorInsides.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import xterm from '@xterm/headless';
import type { Terminal } from '@xterm/xterm';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

/** Gives a value to members that have none in a new emulator. */
const OUTPUT = '\x1b[3 q\x1b]8;;https://a.example/\x07link\x1b]8;;\x07';

type Leaf = string | number | boolean | unknown[] | Map<unknown, unknown> | ((...args: never[]) => unknown);
/** What `typeof` says of each member. */
type Kinds<T> = T extends Leaf ? string : { [Name in keyof T]-?: Kinds<NonNullable<T[Name]>> };

const EXTENDED_STYLE = { urlId: 'number', clone: 'function' };

const BUFFER = {
  lines: { length: 'number', get: 'function' },
  markers: { length: 'number' },
  ybase: 'number',
  x: 'number',
  y: 'number',
  savedCurAttrData: { extended: EXTENDED_STYLE },
  scrollTop: 'number',
  scrollBottom: 'number',
};

const KINDS: Kinds<{ core: OpenEmulatorInsides; line: LineInsides; renderer: PlainRendererInsides }> = {
  core: {
    registerCsiHandler: 'function',
    buffers: { normal: BUFFER, alt: BUFFER, active: BUFFER },
    coreService: {
      isCursorHidden: 'boolean',
      decPrivateModes: { cursorStyle: 'string', cursorBlink: 'boolean' },
    },
    coreMouseService: { activeEncoding: 'string' },
    _inputHandler: {
      _curAttrData: {
        fg: 'number',
        bg: 'number',
        extended: EXTENDED_STYLE,
        hasExtendedAttrs: 'function',
        updateExtended: 'function',
        getUnderlineStyle: 'function',
      },
      saveCursor: 'function',
      restoreCursor: 'function',
      onColor: 'function',
    },
    _charsetService: { _charsets: 'object', glevel: 'number' },
    _oscLinkService: { getLinkData: 'function', _dataByLinkId: 'object' },
    _writeBuffer: { handleUserInput: 'function' },
    _selectionService: { _oldSelectionStart: 'undefined' },
    _renderService: { _pausedResizeTask: { set: 'function' } },
    _syncTextArea: 'function',
    _createRenderer: 'function',
    _characterJoinerService: { getJoinedCharacters: 'function' },
  },
  line: {
    length: 'number',
    isWrapped: 'boolean',
    _combined: 'object',
    copyCellsFrom: 'function',
    resize: 'function',
    loadCell: 'function',
    getCodePoint: 'function',
    translateToString: 'function',
    getTrimmedLength: 'function',
    getNoBgTrimmedLength: 'function',
  },
  renderer: {
    _rowFactory: {
      _themeService: { colors: { foreground: {}, background: {} } },
      _applyMinimumContrast: 'function',
    },
    _selectionRenderModel: { clear: 'function' },
    handleSelectionChanged: 'function',
    handleCharSizeChanged: 'function',
    // Only other renderers have one.
    clearTextureAtlas: 'missing',
  },
};

/** Runs in the page too, so it calls nothing from outside. */
async function findKinds({
  emulator,
  output,
  kinds,
}: {
  emulator: xterm.Terminal;
  output: string;
  kinds: object;
}) {
  await new Promise<void>((resolve) => emulator.write(output, resolve));
  const find = (value: object | undefined, names: object): object =>
    Object.fromEntries(
      Object.entries(names).map(([name, kind]) => {
        if (!value || !(name in value)) return [name, 'missing'];
        const member = Reflect.get(value, name);
        return [name, typeof kind === 'string' ? typeof member : find(member, kind)];
      }),
    );
  const { _core: core } = emulator as xterm.Terminal & { _core: OpenEmulatorInsides };
  return find(
    { core, line: core.buffers.active.lines.get(0), renderer: 'renderer' in kinds && core._createRenderer() },
    kinds,
  );
}

test('both emulators have every inner member that is used of them', async (t) => {
  const {
    _selectionService,
    _renderService,
    _syncTextArea,
    _createRenderer,
    _characterJoinerService,
    ...core
  } = KINDS.core;
  const kinds = { core, line: KINDS.line };
  const emulator = new xterm.Terminal({ allowProposedApi: true });
  assert.deepEqual(await findKinds({ emulator, output: OUTPUT, kinds }), kinds);

  const { page } = await startDesktop(t);
  const { id } = await ShownTerminal.open(page);
  const opened = await page.evaluateHandle((tabId) => {
    const Emulator = terminalRuntimes.get(tabId)!.term.constructor as typeof Terminal;
    const bare = new Emulator({ allowProposedApi: true });
    bare.open(document.body);
    return bare;
  }, id);
  assert.deepEqual(await page.evaluate(findKinds, { emulator: opened, output: OUTPUT, kinds: KINDS }), KINDS);
});
