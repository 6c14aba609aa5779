import { readFileAsDataUrl } from '../../shell/state/imageFiles.ts';

const JPEG_QUALITY = 0.82;

/** A small picture of the image, to travel with every reference to it; an image is never enlarged. */
export async function createImagePreviewDataUrl(file: File, maxEdge = 256): Promise<string> {
  const image = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error('Failed to decode image file.', { cause });
  });
  try {
    const scale = Math.min(1, maxEdge / Math.max(image.width, image.height, 1));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(image.width * scale));
    canvas.height = Math.max(1, Math.round(image.height * scale));
    const context = canvas.getContext('2d');
    if (!context) return await readFileAsDataUrl(file);
    context.imageSmoothingQuality = 'high';
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL('image/jpeg', JPEG_QUALITY);
  } finally {
    image.close();
  }
}
