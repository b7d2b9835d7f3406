import type { DesktopPage } from "../desktop.ts";
import type { PageTab } from "./pageSeat.ts";

export interface PageDebugger {
  /** A command of the browser's debugging protocol, such as the press of a key. */
  ask: PageTab["ask"];
  /** The value of an expression in the studio's page, awaited. */
  evaluate(expression: string): Promise<unknown>;
}

export const pageTabs = new WeakMap<DesktopPage, PageTab>();

/** For tests: acts on the page as a person does, and looks into it. The page has to be shown by our own browser. */
export function debugPage(page: DesktopPage): PageDebugger {
  const tab = pageTabs.get(page);
  if (!tab) throw new Error("No browser of ours shows this page.");
  return {
    ask: tab.ask,
    async evaluate(expression) {
      const inPage = `frames[0].eval(${JSON.stringify(expression)})`;
      const parameters = { expression: inPage, awaitPromise: true, returnByValue: true, userGesture: true };
      const { result, exceptionDetails } = await tab.ask("Runtime.evaluate", parameters);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
  };
}
