/** An error in plain words, with what was really said for those who want it. */
export interface ErrorHeadline {
  readonly headline: string;
  readonly details?: string;
  /** What the headline doesn't say yet, as a sentence. */
  readonly reason?: string;
  readonly status: "failed" | "canceled" | "conflicted";
}

export const errorDetails = (code: string | undefined, text: string): string | undefined =>
  [code, text].filter(Boolean).join(": ") || undefined;
