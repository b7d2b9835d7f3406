// The studio as it runs, with a line to the test that started it.
import { setTimeout } from "node:timers/promises";
import { createDesktop, debugPage } from "@corvane/desktop";
import { loadStudio } from "../loadStudio.ts";
import { PRODUCT_NAME } from "../studio.ts";

export interface DriverRequest {
  id: number;
  /** Evaluated in the page. */
  expression?: string;
  /** Of the browser's debugging protocol. */
  command?: string;
  /** The button to press in the next dialog. */
  nextAnswer?: number;
  /** So long the dialog stands before that. */
  answerAfterMs?: number;
}

const [shownBy, userData, builtFiles, ...args] = process.argv.slice(2);
const answers: { button: number; afterMs?: number }[] = [];

const desktop = createDesktop({
  name: PRODUCT_NAME,
  version: "1.2.3",
  isPackaged: false,
  userData,
  args,
  isHeadless: shownBy === "headless browser",
  async answerDialog(question) {
    process.send?.({ dialog: question });
    const next = answers.shift();
    if (next?.afterMs) await setTimeout(next.afterMs);
    return next?.button;
  },
});

async function answer({ expression, command, nextAnswer, answerAfterMs }: DriverRequest): Promise<unknown> {
  if (nextAnswer !== undefined) answers.push({ button: nextAnswer, afterMs: answerAfterMs });
  const page = debugPage(desktop.windows()[0].page);
  if (expression) return page.evaluate(expression);
  // What it brings down can't answer.
  if (command) page.ask(command).catch(() => {});
}

process.on("message", async (request: DriverRequest) => {
  try {
    process.send?.({ id: request.id, value: await answer(request) });
  } catch (error) {
    process.send?.({ id: request.id, error: String(error) });
  }
});
// The test's line must not keep the studio from ending.
process.channel?.unref();

loadStudio({
  desktop,
  driverMode: { enabled: false, hidden: false },
  args,
  buildMode: undefined,
  builtFiles,
  crashReportEndpoint: undefined,
  serviceProgram: process.env.RAVO_LOCAL_SERVICE,
});
