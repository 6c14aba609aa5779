import { useEffect, useState } from 'react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import type { ChatInputImage } from '../stores/chat/chatInput.ts';
import './Thumbnail.css';

/** An attached image by its preview, else by its file. The file's address lives as long as the thumbnail. */
export function Thumbnail({ image: { previewDataUrl, localFile } }: { image: ChatInputImage }) {
  const { attachedImage } = useTexts().chat;
  const preview = previewDataUrl?.trim();
  const [fileUrl, setFileUrl] = useState('');
  useEffect(() => {
    if (preview || !localFile) return;
    const url = URL.createObjectURL(localFile);
    setFileUrl(url);
    return () => URL.revokeObjectURL(url);
  }, [preview, localFile]);

  const source = preview || fileUrl;
  if (!source) return <span className="chat-thumbnail caps-label">IMG</span>;
  return <img className="chat-thumbnail" src={source} alt={attachedImage} loading="lazy" />;
}
