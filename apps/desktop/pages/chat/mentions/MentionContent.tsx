import { splitMentions } from '@tovrel/shared/chat/mentionText.ts';
import { mentionLook } from './mentionTags.ts';
import './mentions.css';

/** A text of the user's, with its mentions as badges. */
export function MentionContent({ text }: { text: string }) {
  return splitMentions(text).map((part, index) => {
    if (typeof part === 'string') return part;
    const look = mentionLook(part);
    return (
      <span key={index} className="chat-mention" data-tone={look.tone} title={look.title}>
        {look.text}
      </span>
    );
  });
}
