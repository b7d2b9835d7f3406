import { resolveTheme } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { modelPresetsSlice } from "../../models/modelPresetsSlice.ts";
import { openProject } from "../../project/core/testing/openProject.ts";
import { bindPageState, type StateAbove } from "../../project/core/testing/pageState.ts";
import { parameterInteractionSlice } from "../../project/read/parameters/parameterInteractionSlice.ts";
import { AuthProvider } from "../../session/AuthProvider.tsx";
import { initializationStore } from "../../session/initializationSlice.ts";
import type { PlatformAdapter } from "../../session/platformAdapter.ts";
import { recordingPort } from "../../settings/liveSettings.ts";
import { UserSettingsProvider } from "../../settings/UserSettingsProvider.tsx";
import { AgentThemeProvider } from "../../theme/AgentThemeProvider.tsx";
import { WorkspaceContextMenuProvider } from "../../ui/menu/contextMenu/WorkspaceContextMenuProvider.tsx";
import { PlatformAdapterContext } from "../../ui/platformAdapter.ts";

export interface TestPage extends StateAbove {
  readonly recording?: Parameters<typeof recordingPort.bind>[0];
  /** What the view asks of the main process, besides what the test has given the page. */
  readonly bridge?: object;
  readonly notify?: PlatformAdapter["notify"];
  /** What has to be there before the view, and needs the state. */
  readonly prepare?: () => unknown;
  readonly view: ReactNode;
  /** What the test may ask and do: its `probe`, together with `open` for a song and `notices` for what the user was told. */
  readonly probe?: object;
}

/**
 * Shows a view as the studio has it around it, signed out, for tests in the real browser. The theme is the address's
 * hash.
 *
 *     mountTestPage({ probe: { undo: undoLastChange }, view: <MixSection /> });
 */
export async function mountTestPage(page: TestPage): Promise<void> {
  const notices: string[] = [];
  const {
    bridge,
    recording = { read: () => ({}) as never, apply: () => {} },
    notify = (_, message) => void notices.push(message),
    slices = [],
    prepare,
    view,
    probe,
  } = page;
  globalThis.corvaneDesktop = { ...globalThis.corvaneDesktop, ...bridge } as never;
  bindPageState({ ...page, slices: [parameterInteractionSlice, modelPresetsSlice, ...slices] });
  recordingPort.bind(recording);
  await prepare?.();
  Object.assign(globalThis, { probe: { notices, open: openSong, ...probe } });

  const adapter = { notify, getAuthToken: async () => null } as Partial<PlatformAdapter> as PlatformAdapter;
  const root = createRoot(document.getElementById("root")!);
  // Once the page is loaded, the view is there.
  flushSync(() =>
    root.render(
      <AddressedTheme>
        <PlatformAdapterContext value={adapter}>
          <AuthProvider adapter={adapter} client={null}>
            <UserSettingsProvider>
              <WorkspaceContextMenuProvider>{view}</WorkspaceContextMenuProvider>
            </UserSettingsProvider>
          </AuthProvider>
        </PlatformAdapterContext>
      </AddressedTheme>,
    ),
  );
}

function AddressedTheme({ children }: { readonly children: ReactNode }) {
  const [theme, setTheme] = useState(() => resolveTheme(location.hash.slice(1) || "studio"));
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={setTheme}>
      {children}
    </AgentThemeProvider>
  );
}

/** Puts the song into the store, and opens it as the studio does. */
export async function openSong(song: EngineProjectSnapshot): Promise<void> {
  await openProject(song);
  initializationStore.setState({ bootstrapStatus: "ready" });
}
