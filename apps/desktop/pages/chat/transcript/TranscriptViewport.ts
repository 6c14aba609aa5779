import { Listeners } from '@tovrel/shared/Listeners.ts';
import type { ChatRenderItem } from './chatRenderItems.ts';
import {
  buildChatVirtualLayout,
  type ChatVirtualRange,
  EMPTY_ROW_HEIGHT,
  resolveChatRestlessItems,
  resolveChatScrollAnchorAdjustment,
  resolveChatVirtualRange,
} from './chatVirtualLayout.ts';

const BOTTOM_AUTO_SCROLL_THRESHOLD_PX = 50;
const USER_NAV_TOP_PADDING_PX = 8;
/** Of a panel that has no size yet. */
const ASSUMED_VIEWPORT_HEIGHT_PX = 800;

export interface ChatMessageListHandle {
  scrollToTop(): void;
  scrollToBottom(): void;
  isNearBottom(): boolean;
}

export interface TranscriptContent {
  sessionId: string | undefined;
  displayMode: string;
  items: readonly ChatRenderItem[];
  isThinking: boolean;
  /** The session's last message, when it is the user's. */
  userTailId: string | undefined;
}

/**
 * Places the mounted rows of a transcript and moves its view. Offsets and the scroll position go straight to the
 * elements, in the frame in which a height changed; React hears only which rows to mount.
 */
export class TranscriptViewport implements ChatMessageListHandle {
  readonly #rows = new Map<Element, string>();
  readonly #heights = new Map<string, number>();
  readonly #mountChanges = new Listeners<[]>();
  readonly #sizes = new ResizeObserver(() => this.update());
  #scroller: HTMLElement | null = null;
  #content: TranscriptContent | undefined;
  #indexById = new Map<string, number>();
  #layout = buildChatVirtualLayout([], this.#heights);
  #restless: readonly number[] = [];
  #mounted: readonly ChatRenderItem[] = [];
  #width = 0;
  #isFollowing = true;
  /** Where this class last left or saw the view: any other position is the user's doing. */
  #scrollTop = 0;
  /** A row that was jumped to is held in its place until the rows around it have been measured. */
  #pin: { id: string; align: 'top' | 'centre' } | undefined;

  /** The reference of the scrolling element, whose first child holds the rows. */
  readonly attach = (scroller: HTMLElement) => {
    const onScroll = () => this.update();
    this.#scroller = scroller;
    this.#sizes.observe(scroller);
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      scroller.removeEventListener('scroll', onScroll);
      this.#sizes.unobserve(scroller);
      this.#scroller = null;
    };
  };

  observeRow(itemId: string, row: HTMLElement): () => void {
    this.#rows.set(row, itemId);
    this.#sizes.observe(row);
    return () => {
      this.#rows.delete(row);
      this.#sizes.unobserve(row);
    };
  }

  readonly subscribe = (listener: () => void) => this.#mountChanges.add(listener);
  /** The same list until other rows are to be mounted. */
  readonly getMountedItems = () => this.#mounted;

  show(content: TranscriptContent): void {
    const before = this.#content;
    const isOtherSession = content.sessionId !== before?.sessionId;
    const isOtherList = isOtherSession || content.displayMode !== before?.displayMode;
    const previousOf = (id: string) =>
      isOtherList ? undefined : before?.items[this.#indexById.get(id) ?? -1];
    this.#noteUserScroll();
    this.#restless = resolveChatRestlessItems(content.items, previousOf, content.isThinking);
    this.#indexById = new Map(content.items.map(({ id }, index) => [id, index]));
    this.#content = content;
    if (isOtherList) this.#heights.clear();
    if (isOtherSession || (content.userTailId && content.userTailId !== before?.userTailId)) {
      this.#isFollowing = true;
      this.#pin = undefined;
    }
    this.update();
  }

  /** Measures, then moves: all reads come before the first write, so the page is laid out once. */
  update(): void {
    const scroller = this.#scroller;
    if (!scroller || !this.#content) return;
    this.#noteUserScroll();
    const viewHeight = scroller.clientHeight || ASSUMED_VIEWPORT_HEIGHT_PX;
    const before = this.#layout;
    if (this.#measure(scroller) || before.items !== this.#content.items) {
      this.#layout = buildChatVirtualLayout(this.#content.items, this.#heights);
    }
    const drift = resolveChatScrollAnchorAdjustment(before, this.#layout, this.#indexById, this.#scrollTop);
    const top = this.#wantedScrollTop(viewHeight) ?? this.#scrollTop + drift;
    this.#placeRows(scroller);
    // Even a write of the same position would end a smooth scroll of the user's.
    if (Math.abs(top - scroller.scrollTop) >= 1) scroller.scrollTop = top;
    this.#scrollTop = scroller.scrollTop;
    // A jump draws what is seen first, and the rows around it a frame later.
    this.#mount(resolveChatVirtualRange(this.#layout, this.#scrollTop, viewHeight, this.#pin && 0));
  }

  reveal(id: string, align: 'top' | 'centre'): void {
    if (!this.#indexById.has(id)) return;
    const pin = { id, align };
    this.#noteUserScroll();
    this.#pin = pin;
    this.update();
    requestAnimationFrame(() => {
      if (this.#pin !== pin) return;
      this.update();
      this.#pin = undefined;
      this.#isFollowing = this.#distanceFromBottom() < BOTTOM_AUTO_SCROLL_THRESHOLD_PX;
      this.update();
    });
  }

  scrollToTop(): void {
    this.#pin = undefined;
    this.#scroller?.scrollTo(0, 0);
    this.update();
  }

  scrollToBottom(): void {
    this.#noteUserScroll();
    this.#pin = undefined;
    this.#isFollowing = true;
    this.update();
  }

  isNearBottom(): boolean {
    return this.#distanceFromBottom() < 2 * BOTTOM_AUTO_SCROLL_THRESHOLD_PX;
  }

  #distanceFromBottom(): number {
    const scroller = this.#scroller;
    return scroller ? this.#layout.totalHeight - scroller.scrollTop - scroller.clientHeight : Infinity;
  }

  #noteUserScroll(): void {
    const scroller = this.#scroller;
    if (!scroller?.clientHeight || scroller.scrollTop === this.#scrollTop) return;
    this.#scrollTop = scroller.scrollTop;
    this.#isFollowing = this.#distanceFromBottom() < BOTTOM_AUTO_SCROLL_THRESHOLD_PX;
  }

  /** Whether a height has changed. Those measured at another width are forgotten. */
  #measure({ clientWidth }: HTMLElement): boolean {
    if (clientWidth === 0) return false;
    let hasChanged = clientWidth !== this.#width;
    if (hasChanged) this.#heights.clear();
    this.#width = clientWidth;
    for (const [row, id] of this.#rows) {
      const height = Math.ceil(row.getBoundingClientRect().height);
      if (height <= EMPTY_ROW_HEIGHT || height === this.#heights.get(id)) continue;
      this.#heights.set(id, height);
      hasChanged = true;
    }
    return hasChanged;
  }

  #wantedScrollTop(viewHeight: number): number | undefined {
    const { offsets, heights, totalHeight } = this.#layout;
    const index = this.#pin && this.#indexById.get(this.#pin.id);
    if (index === undefined) return this.#isFollowing ? Math.max(0, totalHeight - viewHeight) : undefined;
    const room = this.#pin?.align === 'top' ? USER_NAV_TOP_PADDING_PX : (viewHeight - heights[index]) / 2;
    return Math.max(0, offsets[index] - Math.max(0, room));
  }

  #placeRows(scroller: HTMLElement): void {
    (scroller.firstElementChild as HTMLElement).style.height = `${this.#layout.totalHeight}px`;
    for (const [row, id] of this.#rows) {
      const index = this.#indexById.get(id);
      if (index !== undefined) (row as HTMLElement).style.top = `${this.#layout.offsets[index]}px`;
    }
  }

  #mount({ startIndex, endIndex }: ChatVirtualRange): void {
    const { items } = this.#layout;
    const mounted = [
      ...this.#restless.filter((index) => index < startIndex).map((index) => items[index]),
      ...items.slice(startIndex, endIndex),
      ...this.#restless.filter((index) => index >= endIndex).map((index) => items[index]),
    ];
    if (mounted.length === this.#mounted.length && mounted.every((item, at) => item === this.#mounted[at]))
      return;
    this.#mounted = mounted;
    this.#mountChanges.notify();
  }
}
