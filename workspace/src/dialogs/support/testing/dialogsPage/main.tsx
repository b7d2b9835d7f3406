// The help's dialogs on an empty page, with the real client of the hosted service.
import "../../../../boot/strictPage.ts";
import { chatSlice } from "@corvane/chat/state";
import { createAgentApiService } from "@corvane/page/api";
import { shellStore } from "@corvane/page/appState";
import { pageBuildSettings } from "@corvane/page/desktop";
import { featureFlagsSlice } from "@corvane/page/flags";
import { syncSlice } from "@corvane/page/project/sync";
import { mountTestPage } from "@corvane/page/testing/mount";
import { Button } from "@corvane/page/ui";
import { transportSlice } from "@corvane/playback/host";
import { useState } from "react";
import { KeyboardShortcutsDialog } from "../../../shortcuts/index.ts";
import { SUPPORT_REPORT_MODAL_ID, SupportReportHost } from "../../index.ts";

/**
 * The two dialogs open in different ways: the shortcuts through state of this component, the
 * feedback through its modal id in the shell store. The second button therefore needs
 * SupportReportHost on the page too.
 */
function DialogsPage() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>Shortcuts</Button>
      <Button onClick={() => shellStore.getState().openModal(SUPPORT_REPORT_MODAL_ID)}>Feedback</Button>
      <KeyboardShortcutsDialog open={isOpen} onClose={() => setOpen(false)} />
      <SupportReportHost />
    </>
  );
}

// The token is passed as a function, so it is looked up when the client asks for it and not when
// this line runs. It is undefined where no test has set the global.
createAgentApiService(pageBuildSettings.serviceBaseUrl, () => (globalThis as { accessToken?: string }).accessToken);
mountTestPage({ slices: [chatSlice, syncSlice, transportSlice, featureFlagsSlice], view: <DialogsPage /> });
