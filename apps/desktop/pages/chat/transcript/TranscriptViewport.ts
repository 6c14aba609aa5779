import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import type { ChatRenderItem } from './chatRenderItems.ts';
import {
  buildChatVirtualLayout,
  type ChatVirtualLayout,
  DEFAULT_CHAT_MESSAGE_OVERSCAN_PX,
  EMPTY_ROW_HEIGHT,
  resizeChatRows,
  resolveChatRestlessItems,
  resolveChatScrollAnchorAdjustment,
  resolveChatVirtualRange,
} from './chatVirtualLayout.ts';
import { findInRow } from './findInRow.ts';

const BOTTOM_AUTO_SCROLL_THRESHOLD_PX = 50;
const USER_NAV_TOP_PADDING_PX = 8;
/** Of a panel that has no size yet. */
const ASSUMED_VIEWPORT_HEIGHT_PX = 800;
/** After a jump, what is seen is drawn first; the rows around it follow by this much a frame. */
const OVERSCAN_STEP_PX = 150;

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
  /** The last row, when it asks the user something. */
  questionId: string | undefined;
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
  readonly #indexById = new Map<string, number>();
  #layout = buildChatVirtualLayout([], this.#heights);
  #restless: readonly number[] = [];
  #mounted: readonly ChatRenderItem[] = [];
  #overscanPx = 0;
  #overscanFrame = 0;
  #width = 0;
  #viewHeight = 0;
  /**
   * Where the view stays while the transcript grows: of a long chat the beginning comes last. A question that is higher
   * than the view shows its beginning, so that nobody answers what they have only seen the end of.
   */
  #keptEnd: 'top' | 'bottom' | 'question' | undefined = 'bottom';
  /** Where this class last left or saw the view: any other position is the user's doing. */
  #scrollTop = 0;
  /** A row that was jumped to is held in its place until the rows around it have been measured. */
  #pin: { id: string; text?: string } | undefined;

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
    this.#reindex(before?.items ?? [], content.items);
    this.#content = content;
    if (isOtherList) this.#heights.clear();
    if (isOtherSession || (content.userTailId && content.userTailId !== before?.userTailId)) {
      this.#keptEnd = 'bottom';
      this.#pin = undefined;
    }
    if (this.#keptEnd === 'question' && !content.questionId) this.#keptEnd = 'bottom';
    const isNewQuestion = isOtherSession || content.questionId !== before?.questionId;
    if (this.#keptEnd === 'bottom' && content.questionId && isNewQuestion) this.#keptEnd = 'question';
    this.update();
  }

  /** Measures, then moves: all reads come before the first write, so the page is laid out once. */
  update(): void {
    const scroller = this.#scroller;
    if (!scroller || !this.#content) return;
    this.#noteUserScroll();
    const viewHeight = scroller.clientHeight || ASSUMED_VIEWPORT_HEIGHT_PX;
    const before = this.#layout;
    this.#layout = this.#measure(scroller, this.#content.items);
    const drift = resolveChatScrollAnchorAdjustment(before, this.#layout, this.#indexById, this.#scrollTop);
    // Only then does the view follow: else it would snap back from each first small step of a scroll upwards.
    const hasEndMoved =
      this.#layout.items !== before.items ||
      this.#layout.totalHeight !== before.totalHeight + drift ||
      viewHeight !== this.#viewHeight;
    this.#viewHeight = viewHeight;
    const top = this.#wantedScrollTop(hasEndMoved) ?? this.#scrollTop + drift;
    this.#placeRows(scroller);
    // Even a write of the same position would end a smooth scroll of the user's.
    if (Math.abs(top - scroller.scrollTop) >= 1) scroller.scrollTop = top;
    this.#scrollTop = scroller.scrollTop;
    this.#mount();
  }

  /** Brings the beginning of a row into view, or the first place of the text in it. */
  reveal(id: string, text?: string): void {
    if (!this.#indexById.has(id)) return;
    const pin = { id, text };
    this.#noteUserScroll();
    this.#pin = pin;
    this.update();
    requestAnimationFrame(() => {
      if (this.#pin !== pin) return;
      this.update();
      this.#pin = undefined;
      this.#keepBottomIfNear();
      this.update();
    });
  }

  scrollToTop(): void {
    this.#pin = undefined;
    this.#scroller?.scrollTo(0, 0);
    this.update();
    this.#keptEnd ??= 'top';
  }

  scrollToBottom(): void {
    this.#pin = undefined;
    this.#scroller?.scrollTo(0, this.#layout.totalHeight);
    this.#keptEnd = 'bottom';
    this.update();
  }

  isNearBottom(): boolean {
    return this.#distanceFromBottom() < 2 * BOTTOM_AUTO_SCROLL_THRESHOLD_PX;
  }

  /** A new message leaves the rows before it where they are, and a long chat has thousands of them. */
  #reindex(before: readonly ChatRenderItem[], items: readonly ChatRenderItem[]): void {
    let same = 0;
    while (same < items.length && items[same].id === before[same]?.id) same++;
    if (same === 0) this.#indexById.clear();
    else for (const { id } of before.slice(same)) this.#indexById.delete(id);
    for (let index = same; index < items.length; index++) this.#indexById.set(items[index].id, index);
  }

  #distanceFromBottom(): number {
    const scroller = this.#scroller;
    return scroller ? this.#layout.totalHeight - scroller.scrollTop - scroller.clientHeight : Infinity;
  }

  #noteUserScroll(): void {
    const scroller = this.#scroller;
    if (!scroller?.clientHeight || scroller.scrollTop === this.#scrollTop) return;
    this.#scrollTop = scroller.scrollTop;
    this.#keepBottomIfNear();
  }

  #keepBottomIfNear(): void {
    this.#keptEnd = this.#distanceFromBottom() < BOTTOM_AUTO_SCROLL_THRESHOLD_PX ? 'bottom' : undefined;
  }

  /** The same layout while no row and no height has changed. Heights measured at another width are forgotten. */
  #measure({ clientWidth }: HTMLElement, items: readonly ChatRenderItem[]): ChatVirtualLayout {
    const isOtherWidth = clientWidth > 0 && clientWidth !== this.#width;
    if (isOtherWidth) {
      this.#heights.clear();
      this.#width = clientWidth;
    }
    const changes = new Map<number, number>();
    for (const [row, id] of this.#rows) {
      const index = this.#indexById.get(id);
      const height = Math.ceil(row.getBoundingClientRect().height);
      if (index === undefined || height <= EMPTY_ROW_HEIGHT || height === this.#heights.get(id)) continue;
      this.#heights.set(id, height);
      changes.set(index, height);
    }
    if (isOtherWidth || items !== this.#layout.items) return buildChatVirtualLayout(items, this.#heights);
    return resizeChatRows(this.#layout, changes);
  }

  #wantedScrollTop(hasEndMoved: boolean): number | undefined {
    const { offsets, heights, totalHeight } = this.#layout;
    const viewHeight = this.#viewHeight;
    const index = this.#pin && this.#indexById.get(this.#pin.id);
    if (index === undefined) {
      if (this.#keptEnd === 'top') return 0;
      if (!this.#keptEnd || !hasEndMoved) return undefined;
      const end = Math.max(0, totalHeight - viewHeight);
      return this.#keptEnd === 'question' ? Math.min(end, offsets.at(-1)!) : end;
    }
    const { text } = this.#pin!;
    if (text === undefined) return Math.max(0, offsets[index] - USER_NAV_TOP_PADDING_PX);
    const place = this.#findPlace(text) ?? { top: 0, height: heights[index] };
    return Math.max(0, offsets[index] + place.top - Math.max(0, (viewHeight - place.height) / 2));
  }

  /** Where the text stands in the row that is jumped to, once that is drawn. */
  #findPlace(text: string): { top: number; height: number } | undefined {
    const row = [...this.#rows].find(([, id]) => id === this.#pin?.id)?.[0];
    const place = row && findInRow(row, text)[0]?.getBoundingClientRect();
    return place && { top: place.top - row.getBoundingClientRect().top, height: place.height };
  }

  #placeRows(scroller: HTMLElement): void {
    (scroller.firstElementChild as HTMLElement).style.height = `${this.#layout.totalHeight}px`;
    for (const [row, id] of this.#rows) {
      const index = this.#indexById.get(id);
      if (index !== undefined) (row as HTMLElement).style.top = `${this.#layout.offsets[index]}px`;
    }
  }

  #mount(): void {
    const indexes = new Set([...this.#nearIndexes(), ...this.#restless, ...this.#selectedIndexes()]);
    const mounted = [...indexes].sort((a, b) => a - b).map((index) => this.#layout.items[index]);
    if (mounted.length === this.#mounted.length && mounted.every((item, at) => item === this.#mounted[at]))
      return;
    this.#mounted = mounted;
    this.#mountChanges.notify();
  }

  #nearIndexes(): number[] {
    const within = (overscanPx: number) => {
      const range = resolveChatVirtualRange(this.#layout, this.#scrollTop, this.#viewHeight, overscanPx);
      return Array.from({ length: range.endIndex - range.startIndex }, (_, at) => range.startIndex + at);
    };
    const seen = within(0);
    if (seen.length === 0) return seen;
    const hasJumped = !this.#mounted.some(({ id }) => seen.includes(this.#indexById.get(id) ?? -1));
    if (hasJumped) this.#overscanPx = 0;
    if (this.#overscanPx < DEFAULT_CHAT_MESSAGE_OVERSCAN_PX) {
      this.#overscanFrame ||= requestAnimationFrame(() => {
        this.#overscanFrame = 0;
        this.#overscanPx += OVERSCAN_STEP_PX;
        this.update();
      });
    }
    return within(this.#overscanPx);
  }

  /** A selection would end with its rows, when a growing answer has pushed them far out of the view. */
  #selectedIndexes(): number[] {
    const selection = getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    if (!range || range.collapsed || !this.#scroller?.contains(range.commonAncestorContainer)) return [];
    return [...this.#rows].flatMap(([row, id]) =>
      range.intersectsNode(row) ? (this.#indexById.get(id) ?? []) : [],
    );
  }
}
