import { insidesOf, type LineInsides } from './emulatorInsides.ts';

/** The lines of all emulators share their methods. */
const mended = new WeakSet<LineInsides>();

/**
 * For a new width an emulator copies pieces of its lines. With each piece it would copy the accents and emoji that stand
 * behind it, and give them to other letters.
 */
export function mendRewrap(emulator: object): void {
  const methods: LineInsides = Object.getPrototypeOf(insidesOf(emulator).buffers.normal.lines.get(0));
  if (mended.has(methods)) return;
  mended.add(methods);
  const { copyCellsFrom } = methods;
  methods.copyCellsFrom = function (source, from, to, length, isBackwards) {
    const combined = source._combined;
    const copied = Object.entries(combined)
      .map(([column, characters]) => ({ offset: Number(column) - from, characters }))
      .filter(({ offset }) => offset >= 0 && offset < length);
    source._combined = {};
    copyCellsFrom.call(this, source, from, to, length, isBackwards);
    source._combined = combined;
    for (const { offset, characters } of copied) this._combined[to + offset] = characters;
  };
}
