// The window's bar without a song, or with one that is still to be read.
import { recordingSlice } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportSlice } from "@corvane/playback/host";
import { StudioWindowBar } from "../../StudioWindowBar.tsx";

mountTestPage({
  slices: [transportSlice, recordingSlice],
  probe: {
    beginOpening: () => sessionStore.setState({ projectId: "song" }),
    openWorkspace: () => shellStore.setState({ rightPanelOpen: true }),
    hideArrangement: () => shellStore.setState({ arrangementViewVisible: false }),
    isArrangementShown: () => shellStore.getState().arrangementViewVisible,
  },
  view: <StudioWindowBar />,
});
