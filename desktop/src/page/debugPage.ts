import type { DesktopPage } from "../desktop.ts";
import type { PageTab } from "./pageConnection.ts";

export interface PageDebugger {
  /** A command of the browser's debugging protocol, such as the press of a key. */
  ask: PageTab["ask"];
  /** The value of an expression in the studio's page, awaited. */
  evaluate(expression: string): Promise<unknown>;
}

export const pageTabs = new WeakMap<DesktopPage, PageTab>();

/** The scripts of each document run in a context of their own; here they are by the documents' frames. */
const pageContexts = new WeakMap<DesktopPage, Map<string, number>>();

const LONGEST_LOAD_MS = 20_000;

/** For tests: acts on the page as a person does, and looks into it. The page has to be shown by our own browser. */
export function debugPage(page: DesktopPage): PageDebugger {
  const tab = pageTabs.get(page);
  if (!tab) throw new Error("No browser of ours shows this page.");
  return {
    ask: tab.ask,
    async evaluate(expression) {
      const contextId = await contextOf(page, tab);
      const parameters = { expression, contextId, awaitPromise: true, returnByValue: true, userGesture: true };
      const answer = await tab.ask("Runtime.evaluate", parameters).catch((error: Error) => {
        // The page has loaded anew since, and nothing was evaluated.
        if (!error.message.startsWith("Cannot find context")) throw error;
        forgetContext(page, contextId);
      });
      if (!answer) return this.evaluate(expression);
      const { result, exceptionDetails } = answer;
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
  };
}

/** A document is there a moment before its scripts can run. */
async function contextOf(page: DesktopPage, tab: PageTab): Promise<number> {
  const end = performance.now() + LONGEST_LOAD_MS;
  for (;;) {
    const { frameTree } = await tab.ask("Page.getFrameTree");
    const contextId = pageContexts.get(page)?.get(frameTree.childFrames?.[0].frame.id);
    if (contextId !== undefined) return contextId;
    if (performance.now() > end) throw new Error("The page isn't there yet.");
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

// biome-ignore lint/suspicious/noExplicitAny: the protocol's events are described by its own documentation.
export function noteContext(page: DesktopPage, method: string, params: any): void {
  if (method !== "Runtime.executionContextCreated") return;
  const { id, auxData } = params.context;
  const contexts = pageContexts.get(page) ?? new Map<string, number>();
  if (auxData?.isDefault) pageContexts.set(page, contexts.set(auxData.frameId, id));
}

function forgetContext(page: DesktopPage, contextId: number): void {
  const contexts = pageContexts.get(page);
  for (const [frameId, id] of contexts ?? []) if (id === contextId) contexts?.delete(frameId);
}
