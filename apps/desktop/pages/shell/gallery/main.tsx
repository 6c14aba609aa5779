// Every piece of the kit in every state. Only the development server knows this page: it is no input of the build.
import '../themes/styles.ts';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { Gallery } from './Gallery.tsx';
import { GalleryStore } from './GalleryStore.ts';
import './gallery.css';

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Gallery store={new GalleryStore(new URLSearchParams(location.search))} />
  </StrictMode>,
);
