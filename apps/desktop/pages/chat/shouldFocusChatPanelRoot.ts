const CHAT_PANEL_FOCUS_BYPASS_SELECTOR = [
  'input, textarea, select, button, a[href], summary',
  '[contenteditable]:not([contenteditable="false"])',
  '[data-panel-find-input="true"]',
  '[data-layout-panel-draggable="true"], [data-layout-tab-draggable="true"], [draggable="true"]',
  '[role="button"], [role="link"], [role="menuitem"]',
  '[tabindex]:not([tabindex="-1"])',
].join();

/** False where the pressed element takes the keyboard focus itself, or starts a drag. */
export function shouldFocusChatPanelRoot(target: Element): boolean {
  return !target.closest(CHAT_PANEL_FOCUS_BYPASS_SELECTOR);
}
