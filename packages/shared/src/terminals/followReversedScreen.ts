interface Emulator {
  parser: {
    registerCsiHandler(
      id: { prefix: string; final: string },
      handler: (modes: (number | number[])[]) => boolean,
    ): unknown;
    registerEscHandler(id: { final: string }, handler: () => boolean): unknown;
  };
}

export const REVERSED_SCREEN_MODE = 5;

/**
 * Tells when a program swaps the default colours of the whole screen, most often for a moment in place of a bell. The
 * emulators ignore that.
 */
export function followReversedScreen({ parser }: Emulator, onChange: (isReversed: boolean) => void): void {
  const follow = (final: string, isReversed: boolean) =>
    parser.registerCsiHandler({ prefix: '?', final }, (modes) => {
      if (modes.includes(REVERSED_SCREEN_MODE)) onChange(isReversed);
      return false;
    });
  follow('h', true);
  follow('l', false);
  parser.registerEscHandler({ final: 'c' }, () => {
    onChange(false);
    return false;
  });
}
