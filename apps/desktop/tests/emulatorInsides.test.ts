import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LineInsides, OpenEmulatorInsides } from '@tovrel/shared/terminals/emulatorInsides.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import xterm from '@xterm/headless';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

/** Gives a value to members that have none in a new emulator. */
const OUTPUT = '\x1b[3 q\x1b]8;;https://a.example/\x07link\x1b]8;;\x07';

type Leaf = string | number | boolean | unknown[] | Map<unknown, unknown> | ((...args: never[]) => unknown);
/** What `typeof` says of each member. */
type Kinds<T> = T extends Leaf ? string : { [Name in keyof T]-?: Kinds<NonNullable<T[Name]>> };

const BUFFER = {
  lines: { length: 'number', get: 'function' },
  markers: { length: 'number' },
  ybase: 'number',
  x: 'number',
  y: 'number',
  scrollTop: 'number',
  scrollBottom: 'number',
};

const KINDS: Kinds<{ core: OpenEmulatorInsides; line: LineInsides }> = {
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
        extended: { urlId: 'number' },
        hasExtendedAttrs: 'function',
        getUnderlineStyle: 'function',
      },
    },
    _charsetService: { _charsets: 'object', glevel: 'number' },
    _oscLinkService: { getLinkData: 'function', _dataByLinkId: 'object' },
    _writeBuffer: { handleUserInput: 'function' },
    _selectionService: { _oldSelectionStart: 'undefined' },
    _syncTextArea: 'function',
  },
  line: {
    isWrapped: 'boolean',
    resize: 'function',
    loadCell: 'function',
    getTrimmedLength: 'function',
    getNoBgTrimmedLength: 'function',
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
  return find({ core, line: core.buffers.active.lines.get(0) }, kinds);
}

test('both emulators have every inner member that is used of them', async (t) => {
  const { _selectionService, _syncTextArea, ...core } = KINDS.core;
  const kinds = { ...KINDS, core };
  const emulator = new xterm.Terminal({ allowProposedApi: true });
  assert.deepEqual(await findKinds({ emulator, output: OUTPUT, kinds }), kinds);

  const { page } = await startDesktop(t);
  const { id } = await ShownTerminal.open(page);
  const shown = await page.evaluateHandle((tabId) => terminalRuntimes.get(tabId)!.term, id);
  assert.deepEqual(await page.evaluate(findKinds, { emulator: shown, output: OUTPUT, kinds: KINDS }), KINDS);
});
