import { desktopBridge } from "@corvane/page/desktop";
import { createRoot } from "react-dom/client";
import { StartPage } from "./StartPage.tsx";

// The studio waits for this answer before it ends. This page holds nothing that could get lost.
desktopBridge()?.onFlushPendingSync(() => {});
createRoot(document.getElementById("root")!).render(<StartPage />);
