// The help's dialogs on an empty page, with the real client of the hosted service.
import "../../../../boot/strictPage.ts";
import { resolveTheme } from "@corvane/agent";
import { chatSlice } from "@corvane/chat/state";
import { createAgentApiService } from "@corvane/page/api";
import { selectionSlice, shellSlice, shellStore } from "@corvane/page/appState";
import { pageBuildSettings } from "@corvane/page/desktop";
import { featureFlagsSlice } from "@corvane/page/flags";
import { syncSlice } from "@corvane/page/project/sync";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { AgentThemeProvider } from "@corvane/page/theme";
import { Button } from "@corvane/page/ui";
import { transportSlice } from "@corvane/playback/host";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { KeyboardShortcutsDialog } from "../../../shortcuts/index.ts";
import { SUPPORT_REPORT_MODAL_ID, SupportReportHost } from "../../index.ts";

composeStoreSlices(
  sessionSlice,
  chatSlice,
  selectionSlice,
  shellSlice,
  syncSlice,
  transportSlice,
  featureFlagsSlice,
).bind();
createAgentApiService(pageBuildSettings.serviceBaseUrl, () => (globalThis as { accessToken?: string }).accessToken);

function DialogsPage() {
  const [isOpen, setOpen] = useState(false);
  const theme = resolveTheme(location.hash.slice(1));
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={() => {}}>
      <Button onClick={() => setOpen(true)}>Shortcuts</Button>
      <Button onClick={() => shellStore.getState().openModal(SUPPORT_REPORT_MODAL_ID)}>Feedback</Button>
      <KeyboardShortcutsDialog open={isOpen} onClose={() => setOpen(false)} />
      <SupportReportHost />
    </AgentThemeProvider>
  );
}

createRoot(document.getElementById("root")!).render(<DialogsPage />);
