import { makeAutoObservable, observableRef } from 'mobx';

const DEFAULT_DURATION_MS = 4500;

export interface ToastItem {
  id: string;
  title?: string;
  message?: string;
  kind?: 'default' | 'success' | 'danger';
  /** Milliseconds until the toast goes by itself; with 0 or less it stays until it is dismissed. */
  duration?: number;
  actionLabel?: string;
  onAction?: () => void;
}

/** The short notices of one window, oldest first. */
export class ToastStore {
  items: readonly ToastItem[] = [];
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>();
  #holders = 0;

  constructor() {
    makeAutoObservable(this, { items: observableRef });
  }

  push({ duration = DEFAULT_DURATION_MS, ...toast }: Omit<ToastItem, 'id'>): string {
    const id = `toast-${Date.now()}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;
    const item = { ...toast, id, duration };
    this.items = [...this.items, item];
    if (this.#holders === 0) this.#startTime(item);
    return id;
  }

  /** A dialog stops every toast's time while it is open: one may tell why the dialog's own button has failed. */
  hold(): () => void {
    this.#holders++;
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    return () => {
      this.#holders--;
      if (this.#holders === 0) this.items.forEach(this.#startTime);
    };
  }

  dismiss(id: string): void {
    if (!this.items.some((item) => item.id === id)) return;
    this.items = this.items.filter((item) => item.id !== id);
    clearTimeout(this.#timers.get(id));
    this.#timers.delete(id);
  }

  readonly #startTime = ({ id, duration = 0 }: ToastItem): void => {
    if (duration <= 0) return;
    this.#timers.set(
      id,
      setTimeout(() => this.dismiss(id), duration),
    );
  };
}

export const toastStore = new ToastStore();
