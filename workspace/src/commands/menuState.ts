import { type AppCommand, type ApplicationMenuState, appMenuEdge, createEdgeClient } from "@corvane/agent";
import { subscribeAppViewChanges } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { onHistoryAvailability } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { commandRegistry } from "./commandRegistry.ts";
import { isFlagEnabled } from "./isFlagEnabled.ts";
import { onProjectNavigationChanged, projectNavigation } from "./projectNavigation.ts";

/** What of the commands the main menu has to show. */
function buildMenuState(commands: Readonly<Record<string, AppCommand>> = commandRegistry): ApplicationMenuState {
  return Object.fromEntries(
    Object.values(commands)
      .filter(({ menu }) => menu)
      .map((command) => {
        const { id, checked, flag, stateful, enabled } = command;
        const usable = isOutOfReach(command) ? false : stateful && enabled?.();
        return [
          id,
          {
            ...(flag && { visible: isFlagEnabled(flag) }),
            ...(usable !== undefined && { enabled: usable }),
            ...(checked && { checked: checked() }),
          },
        ];
      }),
  );
}

/** Before the workspace is there, and while nobody is signed in. Only texts can be edited then as well. */
const isOutOfReach = ({ signedOut, native }: AppCommand): boolean =>
  !projectNavigation.current() && signedOut !== "allowed" && !native;

/** Playback and a zoom change the page's state in every frame, and hardly ever what the menu shows. */
const PAUSE_MS = 100;

/** Keeps the main menu up to date, until the operation that it answers is called. */
export function publishMenuState(): () => void {
  const menu = createEdgeClient(appMenuEdge, () => desktopBridge()!.appMenu.invoke);
  let sent = "";
  function publish(): void {
    const state = buildMenuState();
    const text = JSON.stringify(state);
    if (text === sent) return;
    sent = text;
    menu.publishState(state).catch((error) => console.warn("[CommandListener] menu state was not applied", error));
  }
  let publishedAt = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function publishSoon(): void {
    if (timer !== undefined) return;
    const pause = publishedAt + PAUSE_MS - performance.now();
    if (pause > 0) timer = setTimeout(publishNow, pause);
    else publishNow();
  }
  function publishNow(): void {
    timer = undefined;
    publishedAt = performance.now();
    publish();
  }
  publishSoon();
  // Flags, panels and the transport are part of the root state, and no view holds them.
  const stops = [
    sessionStore.subscribe(publishSoon),
    subscribeAppViewChanges(publishSoon),
    onHistoryAvailability(publishSoon),
    onProjectNavigationChanged(publishSoon),
  ];
  return () => {
    for (const stop of stops) stop();
    clearTimeout(timer);
  };
}
