/*
 * Sends the application what a page writes to its console, along with the errors that nobody
 * catches. Nothing changes until `desktop:tell-console` arrives; then the console's methods are
 * wrapped and two listeners are added to the window. Each line is sent first and then written as
 * usual.
 */
import type { DocumentChannel } from "../channel/openChannel.browser.ts";

const LEVELS = { debug: "verbose", log: "info", info: "info", warn: "warning", error: "error" } as const;

/** Our own browser shows the application what a page writes to its console. In any other the page has to say it. */
export function tellConsole(channel: DocumentChannel) {
  const tell = (level: string, text: string, source = "", line = 0) =>
    channel.send("desktop:console", { level, text, url: source, line });
  channel.on("desktop:tell-console", () => {
    for (const method of Object.keys(LEVELS) as (keyof typeof LEVELS)[]) {
      const write = console[method];
      console[method] = (...words) => {
        tell(LEVELS[method], words.map(textOf).join(" "));
        write.apply(console, words);
      };
    }
    // Anything can be thrown, even null or a string; without a stack the message ends after the
    // line break.
    const tellFault = (fault: string, thrown: unknown, source?: string, line?: number) =>
      tell("error", `${fault}\n${(thrown as Error | null)?.stack ?? ""}`, source, line);
    addEventListener("error", ({ message, error, filename, lineno }) => tellFault(message, error, filename, lineno));
    addEventListener("unhandledrejection", ({ reason }) =>
      tellFault(`Uncaught (in promise) ${textOf(reason)}`, reason),
    );
  });
}

function textOf(value: unknown): string {
  // `String` throws for a value such as `Object.create(null)`, which becomes "object" here, so
  // that the page's own call to the console doesn't fail.
  try {
    return String(value);
  } catch {
    return typeof value;
  }
}
