import { logger } from '@tovrel/shared/util/logger.ts';
import { WebglAddon } from '@xterm/addon-webgl';
import type { Terminal } from '@xterm/xterm';

const log = logger('Terminal');

/** A browser gives a page sixteen graphics contexts, and blanks the oldest for one more. */
const MAX_CONTEXTS = 12;

/** Those that have a context, the one that was shown longest ago first. */
const holders = new Set<GpuRenderer>();
let isUsable: boolean | undefined;

/** Graphics that the processor imitates are slower than the plain renderer. */
function hasRealGpu(): boolean {
  const gl = document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true });
  const info = gl?.getExtension('WEBGL_debug_renderer_info');
  const name: string = info ? gl?.getParameter(info.UNMASKED_RENDERER_WEBGL) : '';
  gl?.getExtension('WEBGL_lose_context')?.loseContext();
  return name !== '' && !/swiftshader|llvmpipe|softpipe|software|basic render/i.test(name);
}

/** Draws an emulator with the graphics processor. Without one, or when that fails, the plain renderer draws. */
export class GpuRenderer implements Disposable {
  readonly #term: Terminal;
  readonly #onFallBack: () => void;
  #addon: WebglAddon | undefined;

  /** The two renderers round the size of a cell differently, so `onFallBack` has to fit anew. */
  constructor(term: Terminal, onFallBack: () => void) {
    this.#term = term;
    this.#onFallBack = onFallBack;
  }

  /** Called whenever the emulator is shown. */
  engage(): void {
    isUsable ??= hasRealGpu();
    if (!isUsable) return;
    holders.delete(this);
    holders.add(this);
    if (this.#addon) return;
    const [oldest] = holders;
    if (oldest && holders.size > MAX_CONTEXTS) oldest[Symbol.dispose]();
    try {
      this.#addon = new WebglAddon();
      this.#addon.onContextLoss(() => this.#fallBack());
      this.#term.loadAddon(this.#addon);
    } catch (error) {
      log.warn('Drawing with the graphics processor failed:', error);
      this.#fallBack();
    }
  }

  [Symbol.dispose](): void {
    holders.delete(this);
    this.#addon?.dispose();
    this.#addon = undefined;
  }

  #fallBack(): void {
    isUsable = false;
    this[Symbol.dispose]();
    this.#onFallBack();
  }
}
