import { usePlatformAdapter } from "@corvane/page/ui";
import { type ComponentProps, memo } from "react";
import Markdown, { type Components, type ExtraProps } from "react-markdown";
import rehypeKatex from "rehype-katex";
import remarkGfm from "remark-gfm";
import remarkMath from "remark-math";
import { isNestedTooDeep } from "./isNestedTooDeep.ts";
import { keepUnits } from "./keepUnits.ts";
import { PlainOnFailure, PlainText } from "./PlainOnFailure.tsx";
import { splitMarkdown } from "./splitMarkdown.ts";
import "katex/dist/katex.min.css";
import "./markdown.css";

type TextVariant = "primary" | "muted" | "extra-muted";

interface MarkdownTextProps {
  readonly markdown: string;
  readonly variant?: TextVariant;
}

/** What a person or a model wrote. HTML in it is shown as text, and nothing in it makes the page fetch an address. */
export const MarkdownText = memo(function MarkdownText({ markdown, variant = "primary" }: MarkdownTextProps) {
  return (
    <div className={`markdown ${variant}`}>
      {splitMarkdown(markdown).map((block, index) => (
        <MarkdownBlock key={index} markdown={block} />
      ))}
    </div>
  );
});

const MarkdownBlock = memo(function MarkdownBlock({ markdown }: Pick<MarkdownTextProps, "markdown">) {
  if (isNestedTooDeep(markdown)) return <PlainText text={markdown} />;
  return (
    <PlainOnFailure text={markdown}>
      <Markdown remarkPlugins={REMARK_PLUGINS} rehypePlugins={REHYPE_PLUGINS} components={MARKDOWN_COMPONENTS}>
        {markdown}
      </Markdown>
    </PlainOnFailure>
  );
});

const REMARK_PLUGINS = [remarkGfm, remarkMath];
const REHYPE_PLUGINS: ComponentProps<typeof Markdown>["rehypePlugins"] = [
  keepUnits,
  [rehypeKatex, { errorColor: "var(--agent-alert-error-text)" }],
];

/** The style sheet does the rest. */
const MARKDOWN_COMPONENTS: Components = {
  a: OutsideLink,
  // A picture's address could carry what the model has read out of the project.
  img: ({ alt }) => alt,
  table: ({ node, ...table }) => (
    <div className="markdown-table scroll">
      <table {...table} />
    </div>
  ),
};

/** Opens where the user reads other pages, by way of the desktop, which decides what may be opened. */
function OutsideLink({ node, href, children, ...rest }: ComponentProps<"a"> & ExtraProps) {
  const { openExternal } = usePlatformAdapter();
  // An address without a site would lead into the studio itself.
  if (!href || !URL.canParse(href)) return children;
  return (
    <a
      {...rest}
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
        openExternal(href);
      }}
    >
      {children}
    </a>
  );
}
