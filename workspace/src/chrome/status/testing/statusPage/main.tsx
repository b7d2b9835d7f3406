// The status bar's right end, with all that comes up in that corner.
import "@corvane/editors/instruments";
import "../../../chrome.css";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportSlice } from "@corvane/playback/host";
import { NotificationToasts } from "../../../../boot/notices/NotificationToasts.tsx";
import { publishNotification } from "../../../../boot/notices/notificationStore.ts";
import { EngineStatus } from "../../EngineStatus.tsx";

mountTestPage({
  slices: [transportSlice],
  probe: { publishNotification },
  view: (
    <>
      <div style={{ position: "fixed", right: 8, bottom: 8, isolation: "isolate" }}>
        <EngineStatus />
      </div>
      <div className="float missing-instruments">Instruments missing</div>
      <NotificationToasts />
    </>
  ),
});
