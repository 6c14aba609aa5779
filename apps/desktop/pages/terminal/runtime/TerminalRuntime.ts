import type { Pushes } from '@tovrel/shared/gateway/pushes.ts';
import { DEFAULT_UI_SETTINGS, type TerminalViewSettings } from '@tovrel/shared/settings/uiSettings.ts';
import { followReversedScreen } from '@tovrel/shared/terminals/followReversedScreen.ts';
import { FitAddon } from '@xterm/addon-fit';
import { SearchAddon } from '@xterm/addon-search';
import type { Terminal } from '@xterm/xterm';
import { compareStructural, reaction } from 'mobx';
import { claimKeys, settleKeys } from '../../shell/kit/settleKeys.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import type { TerminalTab } from '../../stores/terminals/TerminalTab.ts';
import { attachClipboard } from './attachClipboard.ts';
import { attachFileDrop } from './attachFileDrop.ts';
import { attachLinks } from './attachLinks.ts';
import { attachTextInput } from './attachTextInput.ts';
import { blinkCursor } from './blinkCursor.ts';
import { createEmulator, loadTerminalFont, toEmulatorOptions } from './emulator.ts';
import { GpuRenderer } from './GpuRenderer.ts';
import { joinEmoji } from './joinEmoji.ts';
import type { PooledRuntime } from './LingeringPool.ts';
import { mendHiddenResize } from './mendHiddenResize.ts';
import { PasteGate } from './PasteGate.ts';
import { RECOVERY_TERMINAL_REFIT_REQUEST, RuntimeRefit } from './RuntimeRefit.ts';
import { showScrollbarOnScroll } from './showScrollbarOnScroll.ts';
import { TerminalStream } from './TerminalStream.ts';
import { requestTerminalRename } from './terminalRename.ts';
import { isSameSize, resolveTerminalSize } from './terminalSize.ts';
import { resolveTerminalWindowsPty, windowsPtyOptionsEqual } from './windowsPty.ts';

/** One for each line of the default scrollback. Matches beyond it are neither marked nor counted; each costs time. */
const MAX_SEARCH_MATCHES = 5000;

/** One emulator, bound to one tab of the host. Views come and go; disposing of it leaves the tab open. */
export class TerminalRuntime implements PooledRuntime {
  readonly terminalId: string;
  readonly term: Terminal;
  readonly pasteGate: PasteGate;
  readonly searchAddon = new SearchAddon({ highlightLimit: MAX_SEARCH_MATCHES });
  readonly #store: AppStore;
  /** The emulator is opened into it once; it moves from host to host. */
  readonly #mountEl = Object.assign(document.createElement('div'), { className: 'terminal-mount' });
  readonly #stream: TerminalStream;
  readonly #refit: RuntimeRefit;
  readonly #gpu: GpuRenderer;
  readonly #resources = new DisposableStack();
  #isActive = false;
  #hasFont = false;
  /** Whether a remote client has given the tab the size of its own screen. */
  #hasLostSize = false;

  constructor(store: AppStore, { id, config }: TerminalTab) {
    this.terminalId = id;
    this.#store = store;
    const term = this.#resources.adopt(createEmulator(config), (emulator) => emulator.dispose());
    this.term = term;
    this.pasteGate = new PasteGate(id, term);
    followReversedScreen(term, (isReversed) => this.#mountEl.toggleAttribute('data-reversed', isReversed));
    attachLinks(term, (key) => store.i18n.t.terminal.openLink(key));
    const fit = new FitAddon();
    term.loadAddon(fit);
    term.loadAddon(this.searchAddon);
    this.#gpu = this.#resources.use(new GpuRenderer(term, () => this.refit()));
    this.#stream = this.#resources.use(new TerminalStream(id, term, () => this.#isActive));
    this.#refit = this.#resources.use(
      new RuntimeRefit({
        term,
        fit,
        prepare: () => this.#prepare(),
        resizeBackend: ({ cols, rows }) => korvash.terminal.resize(id, cols, rows),
      }),
    );
    const { signal } = this.#resources.adopt(new AbortController(), (listening) => listening.abort());
    this.#followStore(signal);
    this.#resources.defer(korvash.terminal.onResized((size) => this.#followSize(size)));
    this.#listenToUser(signal);

    const size = resolveTerminalSize(term);
    void store.startTerminalRuntime({ id, config: { ...config, ...size } }).then((failure) => {
      if (failure !== null) this.#stream.show(`\r\n\x1b[31m${failure.replaceAll('\n', '\r\n')}\x1b[0m\r\n`);
    });
    this.#refit.requestBackendResize(size);
    void loadTerminalFont().then(() => {
      this.#hasFont = true;
      if (this.#isActive) this.#prepare();
      this.refit();
    });
  }

  /** Shows the emulator in `host`, and answers the function that takes it out again. */
  attachRuntimeToHost(host: HTMLElement): () => void {
    host.replaceChildren(this.#mountEl);
    this.#stream.catchUp();
    return () => {
      if (this.#mountEl.parentElement !== host) return;
      this.#mountEl.remove();
      this.#isActive = false;
      // The tab may be on its way to another window, which will give it another size.
      this.#refit.owe({ forceBackendResize: true, clearTextureAtlas: false });
    };
  }

  setActive(isActive: boolean): void {
    this.#isActive = isActive;
    this.refit();
  }

  /**
   * A first look opens the emulator at once: what is typed before the next frame would be lost. Where that cannot be yet, the
   * panel around it holds the keys, unless the user takes them elsewhere.
   */
  focus(): void {
    if (this.term.element || this.#prepare()) this.term.focus();
    else settleKeys();
  }

  /** Costs nothing for a hidden terminal, which is fitted when it is shown. */
  refit(): void {
    if (this.#isActive) this.#refit.scheduleRuntimeRefit();
  }

  isOwnedByUi(): boolean {
    return this.#tab !== null;
  }

  async isTrackedByBackend(): Promise<boolean> {
    const { terminals } = await korvash.terminal.list();
    return terminals.some(({ id }) => id === this.terminalId);
  }

  [Symbol.dispose](): void {
    this.#resources.dispose();
  }

  get #tab(): TerminalTab | null {
    return this.#store.getTerminalTab(this.terminalId);
  }

  get #settings(): TerminalViewSettings {
    return this.#store.settings?.terminal ?? DEFAULT_UI_SETTINGS.terminal;
  }

  /** A tab that nobody has looked at has an emulator, but nothing in the document. */
  #prepare(): boolean {
    if (!this.#hasFont || this.#mountEl.clientWidth <= 0 || this.#mountEl.clientHeight <= 0) return false;
    if (!this.term.element) {
      this.term.open(this.#mountEl);
      mendHiddenResize(this.term);
      joinEmoji(this.term);
      claimKeys(this.term.textarea!);
    }
    this.#gpu.engage();
    return true;
  }

  #followStore(signal: AbortSignal): void {
    const { term } = this;
    const atOnce = { fireImmediately: true, signal };
    reaction(
      () => this.#store.terminalWidgetTheme,
      (theme) => {
        term.options.theme = { ...theme, overviewRulerBorder: theme.background };
      },
      // A theme takes the place of colours that programs have set, so the same one must not come again.
      { ...atOnce, equals: compareStructural },
    );
    reaction(
      () => toEmulatorOptions(this.#settings),
      (options) => {
        term.options = options;
        this.refit();
      },
      { ...atOnce, equals: compareStructural },
    );
    reaction(
      () => resolveTerminalWindowsPty(this.#tab?.remoteOs, this.#tab?.systemInfo),
      (hint) => {
        term.options.windowsPty = hint ?? {};
        this.#refit.owe(RECOVERY_TERMINAL_REFIT_REQUEST);
        this.refit();
      },
      { ...atOnce, equals: windowsPtyOptionsEqual },
    );
  }

  /**
   * While another window shows the tab, its output is made for that one's size. A shown emulator gets its own size back
   * from whoever types here next.
   */
  #followSize({ terminalId, cols, rows }: Pushes['terminal:resized']): void {
    if (terminalId !== this.terminalId) return;
    this.#hasLostSize = this.#isActive && !isSameSize({ cols, rows }, this.term);
    if (!this.#isActive) this.term.resize(cols, rows);
  }

  #takeSizeBack(): void {
    if (!this.#hasLostSize) return;
    this.#hasLostSize = false;
    this.#refit.requestBackendResize(resolveTerminalSize(this.term));
  }

  #listenToUser(signal: AbortSignal): void {
    const { terminalId, term } = this;
    attachClipboard(
      {
        terminalId,
        term,
        mountEl: this.#mountEl,
        settings: () => this.#settings,
        paste: this.pasteGate.paste,
        onSelectionChange: (text) => this.#store.setTerminalSelection(terminalId, text),
        onRename: () => requestTerminalRename({ terminalId, currentTitle: this.#tab?.title ?? '' }),
      },
      signal,
    );
    attachTextInput(term, this.#mountEl, signal);
    this.#mountEl.addEventListener('keydown', () => this.#takeSizeBack(), { signal, capture: true });
    blinkCursor(term, this.#mountEl, signal);
    attachFileDrop(terminalId, this.#mountEl, signal);
    showScrollbarOnScroll(term, this.#mountEl, signal);
  }
}
