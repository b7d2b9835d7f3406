// The tempo as it stands in the window's bar.
import "../../../chrome.css";
import { mountTestPage } from "@corvane/page/testing/mount";
import { TempoField } from "../../TempoField.tsx";

mountTestPage({ slices: [], view: <TempoField projectId="song" tempo={120} /> });
