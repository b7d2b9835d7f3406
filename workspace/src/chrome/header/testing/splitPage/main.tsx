// The split as it stands in the studio's window, which doesn't scroll itself.
import "../../../chrome.css";
import { mountTestPage } from "@corvane/page/testing/mount";
import { ChatWorkspaceSplit } from "../../ChatWorkspaceSplit.tsx";

const split = (
  <ChatWorkspaceSplit
    leftPercent={50}
    minLeft={360}
    minRight={360}
    onChange={() => {}}
    left={<button type="button">Send</button>}
    right={<button type="button">Export</button>}
  />
);

mountTestPage({
  slices: [],
  view: <div style={{ display: "flex", overflow: "hidden", height: "100vh" }}>{split}</div>,
});
