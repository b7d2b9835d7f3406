// The window's bar without a song, or with one that is still to be read.
import { recordingSlice } from "@corvane/editors/recording";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportSlice } from "@corvane/playback/host";
import { StudioWindowBar } from "../../StudioWindowBar.tsx";

mountTestPage({
  slices: [transportSlice, recordingSlice],
  probe: { beginOpening: () => sessionStore.setState({ projectId: "song" }) },
  view: <StudioWindowBar />,
});
