import { useEffect, useState } from 'react';

/** Throws for a text that is not Base64. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  if (Uint8Array.fromBase64) return Uint8Array.fromBase64(text);
  const decoded = atob(text);
  const bytes = new Uint8Array(decoded.length);
  for (let index = 0; index < bytes.length; index++) bytes[index] = decoded.charCodeAt(index);
  return bytes;
}

/**
 * An address for a file's bytes, which lasts as long as the caller shows them: a data URL of 30 MiB stops the page for
 * seconds. Empty at first; null when the bytes cannot be had.
 */
export function useObjectUrl(contentBase64: string, type: string): string | null {
  const [url, setUrl] = useState<string | null>('');
  useEffect(() => {
    try {
      const objectUrl = URL.createObjectURL(new Blob([base64ToBytes(contentBase64)], { type }));
      setUrl(objectUrl);
      return () => URL.revokeObjectURL(objectUrl);
    } catch {
      // The caller has a way of its own to say so.
      setUrl(null);
    }
  }, [contentBase64, type]);
  return url;
}
