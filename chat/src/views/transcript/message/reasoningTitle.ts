export const REASONING_TITLE_MAX_CHARS = 72;

/** The heading that a model gives its thoughts, else their first sentence. */
export function reasoningTitle(text: string): string | undefined {
  const line = text.replace(/\s+/g, " ").trim();
  const heading = /^\*\*([^*]+)\*\*/.exec(line)?.[1]?.trim();
  if (heading) return heading;
  const sentence = /^.*?[.!?](?= |$)/.exec(line)?.[0] ?? line;
  const title = sentence
    .replace(/\*\*(.*?)\*\*/g, "$1")
    .replace(/`([^`]*)`/g, "$1")
    .trim();
  if (title.length <= REASONING_TITLE_MAX_CHARS) return title || undefined;
  return `${title.slice(0, REASONING_TITLE_MAX_CHARS - 1).trimEnd()}…`;
}
