// Runs first in every document of a window and keeps what is typed before the page can take it. The window's name hands
// it on to the next document; a storage would write it to disk.
if (window === top) {
  const keys = window.name ? JSON.parse(window.name) : [];
  const keep = (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key, code, keyCode, location, ctrlKey, shiftKey, altKey, metaKey } = event;
    const modifierAltGraph = event.getModifierState('AltGraph');
    keys.push({ key, code, keyCode, location, ctrlKey, shiftKey, altKey, metaKey, modifierAltGraph });
    window.name = JSON.stringify(keys);
  };
  addEventListener('keydown', keep, { capture: true });
  globalThis.korvashFirstKeys = () => {
    removeEventListener('keydown', keep, { capture: true });
    window.name = '';
    return keys;
  };
}
