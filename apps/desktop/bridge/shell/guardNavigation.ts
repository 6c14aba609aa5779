import { isWebAddress } from '@tovrel/shared/desktop/pagePolicy.ts';

/** Keeps the window on its page and the only one of its kind; the web is the system browser's business. */
export function guardNavigation(openExternal: (url: string) => void): void {
  const leaveTo = (address: string | URL) => {
    const url = URL.parse(address, location.href);
    if (url && url.origin !== location.origin && isWebAddress(url.href)) openExternal(url.href);
  };
  window.open = (address = '') => {
    leaveTo(address);
    return null;
  };
  // A link that asks for a new window, as a modifier key or the middle button also do, starts no navigation here.
  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute('download') || event.defaultPrevented || event.button > 1) return;
    event.preventDefault();
    leaveTo(link.href);
  };
  addEventListener('click', followLink);
  addEventListener('auxclick', followLink);
  navigation.addEventListener('navigate', (event) => {
    if (event.navigationType === 'reload' || event.destination.sameDocument || event.downloadRequest !== null)
      return;
    event.preventDefault();
    leaveTo(event.destination.url);
  });
}
