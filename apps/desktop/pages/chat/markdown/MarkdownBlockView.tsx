/*
 * Renders one block of an answer. A block with a language goes straight to FencedCode; other text
 * is parsed as Markdown, a long table in pieces that share one Table. Parsing turns raw HTML into
 * elements, filters them by ALLOWED_MARKUP and draws them through the component maps. Since blocks
 * and pieces are both memoized, a growing table parses only the pieces whose text has changed.
 */
import { Square, SquareCheck } from 'lucide-react';
import { isValidElement, memo, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import rehypeRaw from 'rehype-raw';
import rehypeSanitize from 'rehype-sanitize';
import remarkGfm from 'remark-gfm';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Badge } from '../../shell/kit/Badge.tsx';
import { ErrorBoundary } from '../../shell/kit/ErrorBoundary.tsx';
import { CopyButton } from '../CopyButton.tsx';
import { ALLOWED_MARKUP, isEmbeddedPicture, keepAllowedUrl } from './allowedMarkup.ts';
import { splitCode, splitTable } from './splitLongBlocks.ts';
import type { MarkdownBlock } from './splitMarkdownBlocks.ts';

/**
 * These maps stand outside the components because Parsed compares them by reference: a new map on
 * each render would parse everything again.
 */
const COMPONENTS: Components = {
  a: ({ href, children }) => <Link href={href}>{children}</Link>,
  // Fetching a remote picture would carry whatever its address holds out of the house.
  img: ({ src = '', alt }) =>
    isEmbeddedPicture(src) ? (
      <img src={src} alt={alt ?? ''} loading="lazy" />
    ) : (
      <Link href={src}>{alt || src}</Link>
    ),
  input: ({ type, checked }) => {
    const Box = checked ? SquareCheck : Square;
    // The filter lets only "checkbox" through as a type, so any other input arrives without one
    // and draws nothing.
    return type && <Box className="chat-markdown__task" role="img" aria-label={checked ? 'Done' : 'To do'} />;
  },
  // Reached by fences the splitter left inside other text, such as in a list. The language comes
  // from the class of the inner code element: "language-ts" gives "ts". The one line break that
  // the parser adds at the end is removed.
  pre: ({ children }) => {
    const className = isValidElement<{ className?: string }>(children) ? children.props.className : '';
    const language = /language-(\w+)/.exec(className ?? '')?.[1] ?? '';
    return <FencedCode language={language} text={extractNodeText(children).replace(/\n$/, '')} />;
  },
  table: ({ children }) => <Table>{children}</Table>,
};
const FIRST_TABLE_PIECE: Components = { ...COMPONENTS, table: ({ children }) => children };
/**
 * Each piece repeats the head so that it parses as a table. Twenty rows make pieces of 8, 8 and 4,
 * drawn as one head and three bodies.
 */
const LATER_TABLE_PIECE: Components = { ...FIRST_TABLE_PIECE, thead: () => null };

/** Parsed once: a block whose text is the same is not rendered again. */
export const MarkdownBlockView = memo(function MarkdownBlockView({ text, language }: MarkdownBlock) {
  // Compared with `undefined`, because a fence without a language has an empty one.
  if (language !== undefined) return <FencedCode language={language} text={text} />;
  const pieces = splitTable(text);
  if (!pieces) return <Parsed text={text} components={COMPONENTS} />;
  return (
    <Table>
      {pieces.map((piece, index) => (
        <Parsed key={index} text={piece} components={index === 0 ? FIRST_TABLE_PIECE : LATER_TABLE_PIECE} />
      ))}
    </Table>
  );
});

/** What is nested too deeply for the parser, as a model that repeats itself can write, is shown as it stands. */
const Parsed = memo(function Parsed({ text, components }: { text: string; components: Components }) {
  // The raw step must precede the filter, which would otherwise not see the elements made from
  // HTML.
  return (
    <ErrorBoundary fallback={() => <FencedCode language="" text={text} />}>
      <Markdown
        remarkPlugins={[remarkGfm]}
        rehypePlugins={[...(text.includes('<') ? [rehypeRaw] : []), [rehypeSanitize, ALLOWED_MARKUP]]}
        urlTransform={keepAllowedUrl}
        components={components}
      >
        {text}
      </Markdown>
    </ErrorBoundary>
  );
});

function Table({ children }: { children: ReactNode }) {
  return (
    <div className="chat-markdown__table">
      <table>{children}</table>
    </div>
  );
}

/** The tooltip tells where it really leads. */
function Link({ href, children }: { href: string | undefined; children: ReactNode }) {
  // An address that was refused leaves only the text.
  if (!href) return children;
  return (
    <a href={href} title={href} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}

/**
 * Stands in spans of 40 lines, so growing code changes only the last ones, while the copy button
 * reads the whole text.
 */
function FencedCode({ text, language }: Required<MarkdownBlock>) {
  const texts = useTexts().chat;
  const isDiagram = language === 'mermaid';
  return (
    <div className="chat-code">
      {isDiagram && <Badge tone="agent">Mermaid</Badge>}
      <pre>
        <code>
          {splitCode(text).map((piece, index) => (
            <span key={index}>{piece}</span>
          ))}
        </code>
      </pre>
      {isDiagram && <small>{texts.diagramSource}</small>}
      <CopyButton label={texts.copyCode} read={() => text} />
    </div>
  );
}

/**
 * Joins the text at every depth; null and booleans give nothing.
 */
function extractNodeText(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node);
  if (Array.isArray(node)) return node.map(extractNodeText).join('');
  return isValidElement<{ children?: ReactNode }>(node) ? extractNodeText(node.props.children) : '';
}
