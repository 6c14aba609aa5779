import { insidesOf } from './emulatorInsides.ts';

/** More than a large screen shows at once. */
const MAX_LINKED_LINES = 2000;

/**
 * An emulator keeps a marker for each link and moves all of them with every new line. A listing with a link for each of
 * some ten thousand files would stop every tab for seconds, so the oldest links become plain text.
 */
export function boundLinks(emulator: {
  parser: { registerOscHandler(id: number, handler: () => boolean): unknown };
}): void {
  const { buffers, _oscLinkService: links } = insidesOf(emulator);
  emulator.parser.registerOscHandler(8, () => {
    for (const { lines } of links._dataByLinkId.values()) {
      if (buffers.active.markers.length < MAX_LINKED_LINES) break;
      for (const marker of [...lines]) marker.dispose();
    }
    return false;
  });
}
