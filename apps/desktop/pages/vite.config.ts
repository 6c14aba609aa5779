import { join } from 'node:path';
import { CONTENT_SECURITY_POLICY } from '@tovrel/shared/desktop/pagePolicy.ts';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** The built page carries its policy with it, whoever serves it. */
const securityPolicy: Plugin = {
  name: 'security-policy',
  apply: 'build',
  transformIndexHtml: () => [
    { tag: 'meta', attrs: { 'http-equiv': 'Content-Security-Policy', content: CONTENT_SECURITY_POLICY } },
  ],
};

const LIBRARY_CHUNKS = [
  { name: 'react', test: /node_modules[\\/](react|react-dom|mobx)[\\/]/ },
  { name: 'emulator', test: /node_modules[\\/]@xterm[\\/]xterm[\\/]lib/ },
  { name: 'markdown', test: /node_modules[\\/](react-markdown|remark-|rehype-)/ },
];

/** @public */
export default defineConfig({
  root: import.meta.dirname,
  plugins: [react(), securityPolicy],
  resolve: { alias: { '/bridge': join(import.meta.dirname, '../bridge') } },
  // The page comes from this machine, where the size of a file costs no download.
  build: {
    outDir: '../dist/pages',
    emptyOutDir: true,
    target: 'esnext',
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
    cssCodeSplit: false,
    // The browser compiles several files side by side, and one large file on one core.
    rolldownOptions: { output: { codeSplitting: { groups: LIBRARY_CHUNKS } } },
  },
});
