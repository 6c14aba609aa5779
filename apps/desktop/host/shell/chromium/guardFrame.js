// Runs first in every document inside a page: that of a PDF, and those of the browser's viewer for it.
if (window !== top) {
  // The viewer would load a link in the page's place, or into a window of the browser's own.
  for (const [area, act] of [
    ['tabs', 'update'],
    ['tabs', 'create'],
    ['windows', 'create'],
  ]) {
    const actions = globalThis.chrome?.[area];
    if (actions)
      actions[act] = (...args) => korvashFollow(String(args.find((argument) => argument?.url)?.url));
  }

  // It leaves finding and saving to the browser, which would print the page around the PDF.
  const keptLetters = 'fgs';
  const suppress = (event) => {
    if (event.key !== 'F3' && isBrowserShortcut(event, isMac, keptLetters)) event.preventDefault();
  };
  addEventListener('keydown', suppress, { capture: true });

  // The innermost document of three, in which the pages are drawn.
  if (parent !== top && parent.parent !== top)
    addEventListener('load', () => top.postMessage(PDF_IS_GUARDED, '*'));
}
