/*
 * Draws the ordered steps of a form as cards, with a button below them that adds another. Order
 * and content belong to the `StepList`: edits, moves and removals call back into it, and the cards
 * follow with the next render. Only the scrolling and the focus after an addition are handled
 * here.
 */
import { ArrowDown, ArrowUp, Plus, Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { Select } from '../../shell/kit/Select.tsx';
import { Actions } from '../../shell/kit/Toolbar.tsx';
import { FieldRows } from './FieldRows.tsx';
import type { StepList } from './StepList.ts';

export function StepCards({ steps, t }: { steps: StepList; t: TranslationTable }) {
  const texts = t.connections.step;
  // Handed to the last index only, so it passes to the new card as soon as that one is rendered.
  const lastCard = useRef<HTMLDivElement>(null);
  const add = () => {
    // `flushSync` has the new card rendered before the next lines run; otherwise the ref could
    // still hold the former last card, or null when this is the first step.
    flushSync(steps.add);
    // The new card has pushed the button, and with it the focus, out of sight.
    lastCard.current?.scrollIntoView({ block: 'nearest' });
    // A step whose fields include no text area leaves the focus where it was.
    lastCard.current?.querySelector('textarea')?.focus();
  };
  // Positions come from the index, so a third step that is moved up shows 2. At either end the
  // move callback is absent, and that is what stops the click, since `aria-disabled` alone does
  // not.
  return (
    <>
      <Divider>{texts.caption}</Divider>
      {steps.cards.map(({ key, kind, name, fields, moveUp, moveDown, remove }, index) => (
        <Card
          key={key}
          ref={index === steps.cards.length - 1 ? lastCard : undefined}
          role="group"
          aria-label={texts.numbered(index + 1)}
        >
          <div className="connections-step">
            <span className="connections-step__position tabular">{index + 1}</span>
            <Select
              variant="compact"
              widthCh={15}
              aria-label={kind.label}
              value={kind.value}
              options={kind.options}
              onChange={kind.onChange}
            />
            <Input
              compact
              aria-label={name.label}
              placeholder={name.label}
              value={name.value}
              onChange={({ target }) => name.onChange(target.value)}
            />
            <Actions>
              {/* Disabled, they would lose the focus as the step arrives at an end. */}
              <IconButton
                size="xs"
                icon={ArrowUp}
                label={texts.moveUp}
                aria-disabled={!moveUp}
                onClick={moveUp}
              />
              <IconButton
                size="xs"
                icon={ArrowDown}
                label={texts.moveDown}
                aria-disabled={!moveDown}
                onClick={moveDown}
              />
              <IconButton size="xs" icon={Trash2} label={t.common.delete} onClick={remove} />
            </Actions>
          </div>
          <FieldRows fields={fields} />
        </Card>
      ))}
      <Button variant="outline" icon={Plus} title={texts.add} onClick={add}>
        {texts.add}
      </Button>
    </>
  );
}
