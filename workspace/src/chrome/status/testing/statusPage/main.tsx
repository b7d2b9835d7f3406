// The status bar's right end, with all that comes up in that corner, and the song's key.
import "@corvane/editors/instruments";
import "../../../chrome.css";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportSlice } from "@corvane/playback/host";
import { NotificationToasts } from "../../../../boot/notices/NotificationToasts.tsx";
import { publishNotification } from "../../../../boot/notices/notificationStore.ts";
import { KeyPicker } from "../../../composition/KeyPicker.tsx";
import { CloudDeleteChip } from "../../CloudDeleteChip.tsx";
import { EngineStatus } from "../../EngineStatus.tsx";

/** What the store on this device answers to every question: its catalogue. */
const catalog: object[] = [];
const localProject = { invoke: async () => ({ ok: true, data: [...catalog] }), on: () => () => {} };

mountTestPage({
  slices: [transportSlice, projectSlice],
  bridge: { localProject },
  probe: { publishNotification, catalog, listProjects: (projects: []) => projectStore.setState({ projects }) },
  view: (
    <>
      <KeyPicker projectId="song" musicalKey="D" scale="Minor" />
      <div style={{ position: "fixed", right: 8, bottom: 8, isolation: "isolate" }}>
        <CloudDeleteChip />
        <EngineStatus />
      </div>
      <div className="float missing-instruments">Instruments missing</div>
      <NotificationToasts />
    </>
  ),
});
