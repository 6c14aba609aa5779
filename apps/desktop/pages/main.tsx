import './shell/themes/styles.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { autorun } from 'mobx';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { listenToPage } from './App/listenToPage.ts';
import { nameWindow } from './App/nameWindow.ts';
import { App } from './App.tsx';
import { ErrorBoundary } from './shell/kit/ErrorBoundary.tsx';
import { letKeysAct } from './shell/kit/settleKeys.ts';
import { applyAppThemeFromTerminalScheme } from './shell/themes/applyAppThemeFromTerminalScheme.ts';
import { ViewFailure } from './shell/ViewFailure.tsx';
import { AppStore } from './stores/AppStore.ts';

applyAppThemeFromTerminalScheme(korvashPage.scheme);
const store = new AppStore();
globalThis.appStore = store;

listenToPage(store);
nameWindow(store);
// A screen reader speaks the page in this language.
autorun(() => {
  document.documentElement.lang = store.i18n.locale;
});
// An error that a boundary has contained is a fault all the same, and is told as one.
const root = createRoot(document.getElementById('root')!, { onCaughtError: (error) => reportError(error) });
// Drawn before the start: the workspace must hear the other windows, and see what a reload left, from the first.
flushSync(() =>
  root.render(
    <ErrorBoundary fallback={(failure) => <ViewFailure store={store} {...failure} />}>
      <App store={store} />
    </ErrorBoundary>,
  ),
);
// Its last change is drawn in the microtasks that follow it.
const started = store.bootstrap().then(() => setTimeout(letKeysAct));
logger('App').inBackground('Starting the window', started);
