/*
 * Draws the editable box of a chat and passes its events to a Composer, which owns the draft, the
 * mention menu and the ref to the editor element. Input, blur, paste and drop go straight to the
 * composer, while keys first pass the input-method guard and onKeyDown, which decides between the
 * composer's own handling and sending. The parent gets the same composer through the ref. As an
 * observer, the component draws itself again when the draft's images or the menu state it reads
 * change.
 */
import { Trash2, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useState,
} from 'react';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { isForEarlierPlace, TAKES_KEYS } from '../../shell/kit/settleKeys.ts';
import { useImeGuard } from '../../shell/kit/useImeGuard.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import { hasContent } from '../../stores/chat/ChatBelongings.ts';
import { MentionMenu } from '../mentions/MentionMenu.tsx';
import { Thumbnail } from '../Thumbnail.tsx';
import { Composer } from './Composer.ts';
import { findMentionAnchor } from './getMentionInfo.ts';
import './RichInput.css';

interface RichInputProps {
  ref: Ref<Composer>;
  store: AppStore;
  sessionId: string;
  placeholder: string;
  disabled: boolean;
  /** The composer does not clear itself. */
  onSend(): void;
}

/** The text box of one chat for as long as that is shown: free text with mention tags, the attached images above it. */
export const RichInput = observer(function RichInput(props: RichInputProps) {
  const { store, sessionId, placeholder, disabled } = props;
  // The initializer runs once per mount, so a later change of store or sessionId does not reach
  // this composer. Another chat needs a new mount, for example through a key.
  const [composer] = useState(() => new Composer(store, sessionId));
  const { menu } = composer;
  const texts = store.i18n.t.chat;
  const { images } = composer.draft;
  const menuId = useId();
  const isMenuOpen = menu.mode !== 'closed';
  useImperativeHandle(props.ref, () => composer, [composer]);

  useLayoutEffect(() => composer.attach(), [composer]);
  // Before the workspace gives the focus in a window that opens.
  useLayoutEffect(() => composer.keepCaret(), [composer]);
  // The box can stay mounted while another view is shown, so a view other than 'main' counts like
  // being disabled and closes the menu.
  const isOutOfReach = disabled || store.view !== 'main';
  useEffect(() => {
    if (isOutOfReach) menu.close();
  }, [isOutOfReach, menu]);

  // The order matters: a key that the composer has handled ends here, so an Enter it has used does
  // not send the message as well.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (composer.handleKeyDown(event)) return event.preventDefault();
    if (event.key !== 'Enter' || event.shiftKey) return;
    // Cancelled before the draft is checked, so Enter in an empty box adds no line. Shift+Enter
    // has already returned and keeps the browser's line break.
    event.preventDefault();
    if (hasContent(composer.draft) && !isForEarlierPlace(event)) props.onSend();
  };

  // The dragover default must be cancelled, or the browser would not deliver the drop. The menu is
  // drawn after the editor and only while open, and aria-controls names it for just that time.
  return (
    <>
      {images.length > 0 && (
        <div className="chat-thumbnails rich-input-images">
          <IconButton
            icon={Trash2}
            size="xs"
            label={texts.removeImages}
            onClick={() => composer.removeImages(images)}
          />
          {images.map((image) => (
            <div key={image.id} className="rich-input-image" title={image.fileName}>
              <Thumbnail image={image} />
              <IconButton
                icon={X}
                size="xs"
                label={texts.removeImage}
                onClick={() => composer.removeImages([image])}
              />
            </div>
          ))}
        </div>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: a text area cannot hold tags */}
      <div
        ref={composer.editor}
        role="textbox"
        className="rich-input-editor"
        contentEditable={!disabled}
        tabIndex={disabled ? -1 : 0}
        spellCheck={false}
        aria-multiline
        {...TAKES_KEYS}
        aria-label={placeholder}
        aria-disabled={disabled}
        aria-autocomplete="list"
        aria-controls={isMenuOpen ? menuId : undefined}
        aria-activedescendant={menu.entries.length > 0 ? `${menuId}${menu.selectedIndex}` : undefined}
        onInput={composer.handleInput}
        onBlur={composer.handleBlur}
        onPaste={composer.handlePaste}
        onDragOver={(event) => event.preventDefault()}
        onDrop={composer.handleDrop}
        {...useImeGuard({ onKeyDown })}
      />
      {isMenuOpen && (
        <MentionMenu
          id={menuId}
          menu={menu}
          findAnchor={() => findMentionAnchor(composer.editor.current!)}
          onAccept={composer.acceptSuggestion}
        />
      )}
    </>
  );
});
