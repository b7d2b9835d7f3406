// The studio as it runs, with a line to the test that started it.
import { pageMessages } from "@corvane/agent";
import { createDesktop, debugPage } from "@corvane/desktop";
import { loadStudio } from "../loadStudio.ts";
import { PRODUCT_NAME } from "../studio.ts";

export interface DriverRequest {
  id: number;
  /** Evaluated in the page. */
  expression?: string;
  /** Of the browser's debugging protocol. */
  command?: string;
  /** The button to press in the next dialog, or that it stands until there is a late answer. */
  nextAnswer?: number | "late";
  lateAnswer?: number;
}

const [shownBy, userData, builtFiles, ...args] = process.argv.slice(2);
const answers: (number | "late")[] = [];
const lateAnswer = Promise.withResolvers<number>();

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
    return next === "late" ? lateAnswer.promise : next;
  },
});

// Whether the page has had its last word, which the studio waits for in vain without saying so.
desktop.requests.onMessage(pageMessages.pendingSyncFlushed.name, () => process.send?.({ hasFlushed: true }));

async function answer({ expression, command, nextAnswer, lateAnswer: late }: DriverRequest): Promise<unknown> {
  if (nextAnswer !== undefined) answers.push(nextAnswer);
  if (late !== undefined) return lateAnswer.resolve(late);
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
