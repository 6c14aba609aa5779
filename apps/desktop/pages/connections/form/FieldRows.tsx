/*
 * Turns the plain-data rows of a form into controls, chosen by each row's `control` tag. Values
 * come down from the draft and edits go back through the row's `onChange`, so text, choice and
 * tick rows keep no state here. The parsed and number controls hold the typed text themselves,
 * because the draft keeps only what it means.
 */
import { useState } from 'react';
import { CaptionedInput } from '../../shell/kit/CaptionedInput.tsx';
import { Checkbox } from '../../shell/kit/Checkbox.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { plainNumber } from '../../shell/kit/plainNumber.ts';
import { Select } from '../../shell/kit/Select.tsx';
import { TextArea } from '../../shell/kit/TextArea.tsx';
import type { ChoiceField, Field, NumberField, ParsedField, TextField } from './Field.ts';

/**
 * The label doubles as the React key, so a label that changes mounts its control anew and drops
 * the text held inside it.
 */
export function FieldRows({ fields }: { fields: (Field | false)[] }) {
  return fields.map(
    (field) =>
      field && (
        <FormRow key={field.label} icon={field.icon} label={field.label}>
          <Control field={field} />
        </FormRow>
      ),
  );
}

function Control({ field }: { field: Field }) {
  switch (field.control) {
    case 'text':
      return <TextControl field={field} />;
    case 'parsed':
      return <ParsedControl field={field} />;
    case 'number':
      return <NumberControl field={field} />;
    case 'choice':
      return (
        <Select
          value={field.value}
          options={field.options}
          caption={captionOf(field)}
          onChange={field.onChange}
        />
      );
    // A newly ticked value goes to the end, so the list keeps the order of ticking: with `a` and
    // `c` ticked, ticking `b` gives `a`, `c`, `b`. Ticked values that no option has are not shown,
    // yet stay in the list.
    case 'ticks':
      return (
        <fieldset className="connections-ticks">
          <legend className="caps-label">{field.label}</legend>
          {field.options.map(({ value, label }) => (
            <Checkbox
              key={value}
              aria-label={label}
              checked={field.ticked.includes(value)}
              onChange={(checked) =>
                field.onChange(
                  checked ? [...field.ticked, value] : field.ticked.filter((other) => other !== value),
                )
              }
            >
              {label}
            </Checkbox>
          ))}
          {field.options.length === 0 && <p className="connections-hint">{field.emptyText}</p>}
        </fieldset>
      );
    case 'note':
      return (
        <p className="connections-hint" aria-hidden>
          {field.label}
        </p>
      );
  }
}

/** "No Proxy" and "Runs: command" say by themselves what they are about. */
function captionOf({ label, value, options }: ChoiceField): string | undefined {
  // A value that no option has finds nothing here, so the label is returned and still names the
  // otherwise empty field.
  const chosen = options.find((option) => option.value === value);
  return value === '' || chosen?.label.startsWith(label) ? undefined : label;
}

function TextControl({ field }: { field: TextField }) {
  const { label, value, onChange, mono, masked, lines = 1, problem } = field;
  const props = {
    value,
    mono,
    invalid: problem !== undefined,
    placeholder: label,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  return (
    <>
      {lines > 1 ? (
        <TextArea {...props} rows={lines} masked={masked} />
      ) : (
        <CaptionedInput
          label={label}
          {...props}
          {...(masked && { type: 'password', autoComplete: 'new-password' })}
        />
      )}
      {problem && (
        <Notice tone="danger" className="connections-problem">
          {problem}
        </Notice>
      )}
    </>
  );
}

function ParsedControl({ field: { label, initialText, onChange } }: { field: ParsedField }) {
  // `initialText` counts on the first render only; a later change of it does not show until the
  // control is mounted anew.
  const [text, setText] = useState(initialText);
  return (
    <CaptionedInput
      label={label}
      mono
      value={text}
      onChange={({ target }) => {
        setText(target.value);
        onChange(target.value);
      }}
    />
  );
}

/** A text field, because the browser's number field changes its value when the form is scrolled over it. */
function NumberControl({ field: { label, value, signed, onChange } }: { field: NumberField }) {
  // Until the field is left the text is the user's: the "0" on the way to "0.5" must not be taken away.
  const [typed, setTyped] = useState<string | null>(null);
  // Half-typed numbers such as "-" or "5." have to pass, or typing could not go on.
  const allowed = signed ? /^-?\d*\.?\d*$/ : /^\d*\.?\d*$/;
  return (
    <CaptionedInput
      label={label}
      inputMode="decimal"
      value={typed ?? value ?? ''}
      onChange={({ target }) => {
        const number = plainNumber(target.value);
        // Refused text reaches neither `typed` nor the draft, so the field stays as it was.
        if (!allowed.test(number)) return;
        setTyped(target.value);
        // Without a digit there is no number yet: "-" gives undefined, while "-.5" gives -0.5 and
        // "5." gives 5.
        onChange(/\d/.test(number) ? Number(number) : undefined);
      }}
      onBlur={() => setTyped(null)}
    />
  );
}
