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

  constructor() {
    makeAutoObservable(this, { items: observableRef });
  }

  push({ duration = DEFAULT_DURATION_MS, ...toast }: Omit<ToastItem, 'id'>): string {
    const id = `toast-${Date.now()}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;
    this.items = [...this.items, { ...toast, id, duration }];
    if (duration > 0)
      this.#timers.set(
        id,
        setTimeout(() => this.dismiss(id), duration),
      );
    return id;
  }

  dismiss(id: string): void {
    if (!this.items.some((item) => item.id === id)) return;
    this.items = this.items.filter((item) => item.id !== id);
    clearTimeout(this.#timers.get(id));
    this.#timers.delete(id);
  }
}

export const toastStore = new ToastStore();
