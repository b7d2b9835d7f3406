import type { AskQuestionResponse } from "@corvane/agent-contracts";
import { shellStore } from "@corvane/page/appState";
import {
  AWAITS_TYPING,
  focusOnPurpose,
  isEditableTarget,
  isGoingByTab,
  isModalOpen,
  isTypedAhead,
} from "@corvane/page/keyboard";
import { BareButton, Button, IconButton } from "@corvane/page/ui";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { chatStore } from "../../../state/chatSlice.ts";
import type { PendingQuestion, QuestionAnswer } from "../../../tools/questions/pendingQuestion.ts";
import { choiceLetter } from "../../transcript/questionResponses.ts";

export type QuestionSet = Pick<PendingQuestion, "input" | "responses" | "submitting">;

interface QuestionFormProps {
  readonly questions: QuestionSet;
  /** The numbers of those that keep the answers from being sent. */
  readonly unanswered: readonly number[];
  /** Each tells whether it took effect. */
  readonly onAnswer: (questionId: string, answer: QuestionAnswer) => boolean;
  readonly onSkip: (questionId: string) => boolean;
  readonly onSubmit: () => void;
}

/**
 * A question comes whenever the agent gets there. Who is writing, answers a dialog or works in an editor would choose an
 * answer with the next key.
 */
function isBusyElsewhere(form: HTMLElement, isFirst: boolean): boolean {
  const { activeElement, body } = document;
  if (form.contains(activeElement)) return false;
  // The chosen answer has gone with its question. Before that, it is an editor that has lost what had the focus.
  const isInChat = activeElement === body ? !isFirst : form.closest(".chat-panel")?.contains(activeElement);
  if (!isInChat || isModalOpen()) return true;
  return isEditableTarget(activeElement) && "value" in activeElement && activeElement.value !== "";
}

/** Asks one question after the other. */
export function QuestionForm({ questions, unanswered, onAnswer, onSkip, onSubmit }: QuestionFormProps) {
  const { input, responses, submitting } = questions;
  const { length: count } = input.questions;
  const [chosenIndex, setIndex] = useState(0);
  const [typedTexts, setTypedTexts] = useState<Readonly<Record<string, string>>>({});
  const form = useRef<HTMLElement>(null);
  const otherField = useRef<HTMLInputElement>(null);
  const index = Math.min(chosenIndex, count - 1);
  const isLast = index === count - 1;
  const isBlocked = isLast && unanswered.length > 0;
  const question = input.questions[index]!;
  const { id, choices = [] } = question;

  useLayoutEffect(() => {
    const first = form.current?.querySelector<HTMLElement>(".question-choice, input");
    if (first && !isBusyElsewhere(form.current!, index === 0)) focusOnPurpose(first);
  }, [id, index]);
  useLayoutEffect(() => {
    const own = form.current!;
    return () => {
      const { activeElement } = document;
      if (!own.contains(activeElement) || !(isEditableTarget(activeElement) || isGoingByTab())) return;
      // Who has answered with the keys and writes on means the message: the letters would be shortcuts.
      shellStore.getState().requestComposerFocus(chatStore.getState().currentChatId ?? "");
    };
  }, []);

  const response = responses.find(({ questionId }) => questionId === id);
  const text = typedTexts[id] ?? freeTextOf(response);
  const otherLetter = choiceLetter(choices.length);

  const keepText = (typed: string | undefined) =>
    setTypedTexts(({ [id]: _, ...others }) => (typed === undefined ? others : { ...others, [id]: typed }));
  const goOn = () => (isLast ? onSubmit() : setIndex(index + 1));

  function choose(choiceId: string) {
    if (!onAnswer(id, { kind: "choice", choiceId })) return;
    keepText(undefined);
    if (!isLast) setIndex(index + 1);
  }

  function write(typed: string) {
    if (onAnswer(id, typed ? { kind: "freeform", text: typed } : null)) keepText(typed);
  }

  /**
   * The question takes the focus from the message, where an answer would be typed. The letters would be shortcuts. A chosen
   * answer isn't replaced by them.
   */
  function writeAtOnce(event: KeyboardEvent) {
    if (!isTypedAhead(event.nativeEvent)) return;
    event.stopPropagation();
    if (!response) otherField.current?.focus();
  }

  function skip() {
    if (!onSkip(id)) return;
    keepText(undefined);
    goOn();
  }

  function goOnWithEnter(event: KeyboardEvent) {
    if (event.key !== "Enter") return;
    event.preventDefault();
    if (submitting) return;
    if (text.trim() || (response?.kind === "answered" && response.text.trim())) goOn();
  }

  const position = `Question ${index + 1} of ${count}`;
  return (
    <section ref={form} className="question-form" aria-live="polite" aria-label={position}>
      <header>
        <span>{position}</span>
        <IconButton
          icon="chevron-left"
          label="Previous"
          size="row"
          disabled={submitting || index === 0}
          onClick={() => setIndex(index - 1)}
        />
        <IconButton
          icon="chevron-right"
          label="Next"
          size="row"
          disabled={submitting || isLast}
          onClick={() => setIndex(index + 1)}
        />
      </header>
      <div>
        <p>{question.question}</p>
        {question.context && <p className="question-context">{question.context}</p>}
      </div>
      {choices.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a legend of its own.
        <div
          key={`${id} choices`}
          role="group"
          aria-label="Suggested answers"
          {...awaitsTyping}
          onKeyDown={writeAtOnce}
        >
          {choices.map((choice, position) => (
            <BareButton
              key={choice.id}
              className="row question-choice"
              aria-pressed={response?.kind === "answered" && response.choiceId === choice.id}
              disabled={submitting}
              onClick={() => choose(choice.id)}
            >
              <span className="question-letter">{choiceLetter(position)}</span>
              <span>{choice.label}</span>
            </BareButton>
          ))}
        </div>
      )}
      <div className="field">
        <span className="question-letter">{otherLetter}</span>
        <input
          ref={otherField}
          type="text"
          placeholder="Other"
          aria-label={`${otherLetter}. Other`}
          value={text}
          // Disabled, it would lose the focus to who ends it with Enter.
          readOnly={submitting}
          onChange={(event) => write(event.currentTarget.value)}
          onKeyDown={goOnWithEnter}
        />
      </div>
      {/* Another question has other buttons: the second half of a double click isn't its answer. */}
      <footer key={`${id} buttons`}>
        {response && (
          <Button variant="ghost" disabled={submitting} onClick={() => onAnswer(id, null) && keepText(undefined)}>
            Clear answer
          </Button>
        )}
        <Button variant="ghost" aria-pressed={response?.kind === "skipped"} disabled={submitting} onClick={skip}>
          Skip
        </Button>
        <Button
          variant="primary"
          title={isBlocked ? `Answer or skip question ${unanswered[0]} first.` : undefined}
          isBusy={submitting}
          disabled={isBlocked}
          onClick={goOn}
        >
          {submitting ? "Submitting…" : "Continue"}
        </Button>
      </footer>
    </section>
  );
}

const awaitsTyping = { [AWAITS_TYPING]: "" };

const freeTextOf = (response: AskQuestionResponse | undefined): string =>
  response?.kind === "answered" && response.choiceId === undefined ? response.text : "";
