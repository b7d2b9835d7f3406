import type { DiagnosticEvent } from "@corvane/diagnostics";
import { closeProjectProjection } from "../adoption/publishProjection.ts";
import { currentProjectSession } from "../projectSession.ts";
import { initOpQueueStore } from "../store/opQueueStore.ts";
import { bindPageState } from "./pageState.ts";
import { startStore } from "./startStore.mjs";

export { openProject } from "./openProject.ts";

/** A call to the store on its way: a test may hold it up, lose its answer, or answer in the store's place. */
export type CallInterceptor = (
  channel: string,
  args: readonly unknown[],
  send: () => Promise<unknown>,
) => Promise<unknown>;

export interface StudioPage {
  readonly calls: string[];
  readonly diagnostics: DiagnosticEvent[];
  intercept(interceptor: CallInterceptor | null): void;
  close(): Promise<void>;
}

/** The page's state without its views, over the real store in a process of its own. */
export async function openStudioPage(): Promise<StudioPage> {
  const store = await startStore();
  let interceptor: CallInterceptor | null = null;
  const calls: string[] = [];
  const diagnostics: DiagnosticEvent[] = [];
  globalThis.corvaneDesktop = {
    diagnostics: { emit: (event: DiagnosticEvent) => diagnostics.push(event) },
    localProject: {
      invoke(channel: string, ...args: unknown[]) {
        calls.push(channel.replace("localproject/", ""));
        const send = () => store.invoke(channel, args);
        return interceptor ? interceptor(channel, args, send) : send();
      },
      on: () => () => {},
    },
  } as never;

  const unbind = bindPageState();
  initOpQueueStore();
  return {
    calls,
    diagnostics,
    intercept(next) {
      interceptor = next;
    },
    async close() {
      const session = currentProjectSession();
      if (session) closeProjectProjection(session.projectId, { wasActive: true });
      unbind();
      globalThis.corvaneDesktop = undefined;
      await store.stop();
    },
  };
}
