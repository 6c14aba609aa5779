import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { WebglAddon } from '@xterm/addon-webgl';
import type { Terminal } from '@xterm/xterm';

const log = logger('Terminal');

/** A browser gives a page sixteen graphics contexts, and blanks the oldest for one more. */
const MAX_CONTEXTS = 12;

/** Those that have a context, the one that was shown longest ago first. */
const holders = new Set<GpuRenderer>();
let isUsable: boolean | undefined;
let fontCount = 0;

/** Graphics that the processor imitates are slower than the plain renderer. */
function hasRealGpu(): boolean {
  const gl = document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true });
  const info = gl?.getExtension('WEBGL_debug_renderer_info');
  const name: string = info ? gl?.getParameter(info.UNMASKED_RENDERER_WEBGL) : '';
  release(gl);
  return name !== '' && !/swiftshader|llvmpipe|softpipe|software|basic render/i.test(name);
}

/** Otherwise a context counts as one of the page's until its canvas is collected as garbage. */
function release(gl: WebGL2RenderingContext | null | undefined): void {
  gl?.getExtension('WEBGL_lose_context')?.loseContext();
}

/** Draws an emulator with the graphics processor. Without one, or when that fails, the plain renderer draws. */
export class GpuRenderer implements Disposable {
  readonly #term: Terminal;
  readonly #onFallBack: () => void;
  #addon: WebglAddon | undefined;
  /** What a program wanted last. */
  #cursorBlink: boolean | undefined;

  /** The two renderers round the size of a cell differently, so `onFallBack` has to fit anew. */
  constructor(term: Terminal, onFallBack: () => void) {
    this.#term = term;
    this.#onFallBack = onFallBack;
    // Emulators with the same font share one picture of its letters. When one of them empties that, the others draw shreds,
    // and a lost one is never drawn anew. A comment makes it another font to them, though not to the browser.
    term.options.fontFamily = `${term.options.fontFamily} /* ${++fontCount} */`;
    term.onWriteParsed(() => this.#followCursorBlink());
  }

  /** Called whenever the emulator is shown. */
  engage(): void {
    isUsable ??= hasRealGpu();
    if (!isUsable) return;
    if (!this.#addon && holders.size === MAX_CONTEXTS) {
      const hidden = holders.values().find((holder) => !holder.#term.element?.checkVisibility());
      // The plain renderer draws what is shown beyond that number.
      if (!hidden) return;
      hidden[Symbol.dispose]();
    }
    holders.delete(this);
    holders.add(this);
    if (this.#addon) return;
    try {
      this.#addon = new WebglAddon();
      this.#addon.onContextLoss(() => this.#fallBack());
      // Full pages of letters are joined in the middle of a frame, which then shows letters from elsewhere on them. Of those
      // that have been joined before, the graphics processor would keep the old ones.
      this.#addon.onRemoveTextureAtlasCanvas(() => {
        this.#renewAddon();
        this.#term.refresh(0, this.#term.rows - 1);
      });
      this.#term.loadAddon(this.#addon);
    } catch (error) {
      log.warn('Drawing with the graphics processor failed:', error);
      this.#fallBack();
    }
  }

  [Symbol.dispose](): void {
    holders.delete(this);
    const canvas = this.#term.element?.querySelector<HTMLCanvasElement>(
      '.xterm-screen > canvas:not([class])',
    );
    this.#addon?.dispose();
    this.#addon = undefined;
    release(canvas?.getContext('webgl2'));
  }

  #followCursorBlink(): void {
    const { cursorBlink } = insidesOf(this.#term).coreService.decPrivateModes;
    if (!this.#addon || cursorBlink === this.#cursorBlink) return;
    this.#cursorBlink = cursorBlink;
    this.#renewAddon();
  }

  /**
   * Only when an option changes does the add-on look at whether a program wants the cursor to blink, and hand all letters to
   * the graphics processor again.
   */
  #renewAddon(): void {
    const { options } = this.#term;
    options.cursorBlink = !options.cursorBlink;
    options.cursorBlink = !options.cursorBlink;
  }

  #fallBack(): void {
    isUsable = false;
    this[Symbol.dispose]();
    this.#onFallBack();
  }
}
