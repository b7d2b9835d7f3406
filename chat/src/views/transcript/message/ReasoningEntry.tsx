/*
 * Shows what the model has thought: in sight while it streams in, then folded behind a button that
 * bears a title. Whether a finished text is open is kept in the transcript's context under its
 * key, not in this component. The text's box decides after each change and each scroll whether to
 * stay at the bottom, and marks with attributes whether more lies above or below.
 */
import { Icon } from "@corvane/page/ui";
import { useLayoutEffect, useRef } from "react";
import type { TranscriptContext } from "../../cards/toolCallCard.ts";
import { AnimatedEllipsisText } from "../activity/AnimatedEllipsisText.tsx";
import { MarkdownText } from "../text/MarkdownText.tsx";
import { reasoningTitle } from "./reasoningTitle.ts";
import { distanceToBottom, nextStickToBottom, type StickEvent, stickyScrollTop } from "./stickToBottom.ts";

interface ReasoningEntryProps {
  readonly text: string;
  readonly isDone: boolean;
  readonly reasoningKey: string;
  readonly transcript: Pick<TranscriptContext, "expandedReasoning" | "setReasoningExpanded">;
}

export function ReasoningEntry({ text, isDone, reasoningKey, transcript }: ReasoningEntryProps) {
  const hasText = text.trim() !== "";
  // Blank text can't be opened, even if its key is set: when done, it is just the line “Thought”
  // without a button.
  const isExpanded = isDone && hasText && transcript.expandedReasoning[reasoningKey] === true;
  return (
    <div className="reasoning">
      {isDone && hasText ? (
        <button
          type="button"
          className="activity-head"
          aria-expanded={isExpanded}
          onClick={() => transcript.setReasoningExpanded(reasoningKey, !isExpanded)}
        >
          <span className="cut">{reasoningTitle(text) ?? "Thought"}</span>
          <Icon name="chevron-down" size={12} className="activity-chevron" />
        </button>
      ) : (
        <div className="activity-line">
          {isDone ? "Thought" : <AnimatedEllipsisText text="Thinking" showPixelGrid />}
        </div>
      )}
      {(isDone ? isExpanded : hasText) && <ReasoningText text={text} isStreaming={!isDone} />}
    </div>
  );
}

/** A low box that follows its text, until the user scrolls up. */
function ReasoningText({ text, isStreaming }: { readonly text: string; readonly isStreaming: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  // A ref and not state: it is read in the effect and in the handlers, and a change of it alone
  // needs no new draw.
  const stickToBottom = useRef(true);

  // Before the paint, so that the new line is never seen below the edge.
  useLayoutEffect(() => {
    const element = box.current!;
    const scrollTop = stickyScrollTop({ isStreaming, stickToBottom: stickToBottom.current, metrics: element });
    if (scrollTop !== element.scrollTop) element.scrollTop = scrollTop;
    // Text can grow without a scroll event, so the marks are set here as well as in onScroll.
    showFades(element);
  }, [text, isStreaming]);

  // The effect's own change of scrollTop fires a scroll event too, so this doesn't hear from the
  // user alone.
  const follow = (event: StickEvent) => {
    stickToBottom.current = nextStickToBottom({ isStreaming, stickToBottom: stickToBottom.current, event });
  };
  return (
    <div
      ref={box}
      className="reasoning-text"
      onWheel={({ deltaY }) => follow({ type: "wheel", deltaY })}
      onScroll={({ currentTarget }) => {
        follow({ type: "scroll", metrics: currentTarget });
        showFades(currentTarget);
      }}
    >
      <MarkdownText markdown={text} variant="muted" />
    </div>
  );
}

function showFades(element: HTMLElement): void {
  element.toggleAttribute("data-more-above", element.scrollTop > 0);
  // scrollTop can be a fraction while the element's heights are whole numbers, so up to a pixel
  // may remain at the very bottom.
  element.toggleAttribute("data-more-below", distanceToBottom(element) > 1);
}
