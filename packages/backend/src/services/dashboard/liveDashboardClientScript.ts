import * as words from '@tovrel/shared/observability/dashboardWords.ts';
import * as liveClient from './browser/liveClient.ts';
import * as markup from './browser/markup.ts';
import * as overview from './browser/overview.ts';
import * as sections from './browser/sections.ts';

/** The script element of the live page. It carries the very functions that drew the page, so both escape alike. */
export function liveDashboardClientScript(jsonUrl: string): string {
  const modules = [words, markup, overview, sections, liveClient];
  const functions = modules.flatMap((module) => Object.values<unknown>(module));
  // No text of the address may end the element.
  const address = JSON.stringify(jsonUrl).replaceAll('<', '\\u003c');
  return `<script>(() => {\n${functions.join('\n')}\nrunLiveClient(${address});\n})();</script>`;
}
