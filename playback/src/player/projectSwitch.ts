import { getAppView } from "@corvane/page/appState";
import { forgetWiring, session } from "./engineSession.ts";
import { serializePlaybackWork } from "./serialWork.ts";
import { disposeEngine } from "./startEngine.ts";

/** Closed from the moment that another project is opened until the engine has let go of the old one. */
interface Gate {
  readonly opened: PromiseWithResolvers<void>;
  /** Yet another project has been opened. */
  readonly replaced: PromiseWithResolvers<void>;
}

let gate: Gate | null = null;
let hardResets = 0;

/** What was prepared is forgotten at once; the function that it answers clears the engine, and lets others go on. */
export function beginProjectSwitchReset(): () => Promise<void> {
  forgetWiring();
  const previous = gate;
  const own: Gate = { opened: Promise.withResolvers(), replaced: Promise.withResolvers() };
  gate = own;
  previous?.replaced.resolve();
  const resets = hardResets;
  const isOvertaken = () => resets !== hardResets;

  const complete = async () => {
    try {
      if (!isOvertaken()) await previous?.opened.promise;
      if (isOvertaken()) return;
      await serializePlaybackWork(async () => {
        if (isOvertaken()) return;
        forgetWiring();
        await session.bridge?.resetForProjectSwitch();
      });
    } finally {
      open(own);
    }
  };
  let completion: Promise<void> | undefined;
  return () => {
    completion ??= complete();
    return completion;
  };
}

/**
 * Ends with false when the project has been left meanwhile: whoever prepares it has nothing to wait for, and the switch
 * may well wait for them.
 */
export async function waitForProjectSwitchReset(projectId: string): Promise<boolean> {
  while (gate) {
    if (getAppView().projectId !== projectId) return false;
    await Promise.race([gate.opened.promise, gate.replaced.promise]);
  }
  return true;
}

/** For an engine that has crashed or hangs: the next start-up makes a new one. */
export async function hardResetPlaybackEngine(): Promise<void> {
  forgetWiring();
  hardResets += 1;
  if (gate) open(gate);
  const disposal = disposeEngine();
  // What is queued from now on finds the new engine; what runs already has lost the old one.
  await serializePlaybackWork(() => disposal);
}

function open(which: Gate): void {
  which.opened.resolve();
  if (gate === which) gate = null;
}
