import { MissingProjectSamplersPrompt } from "@corvane/editors/instruments";
import { sessionStore } from "@corvane/page/session";
import { useEffect } from "react";
import { prepareInstalls } from "./prepareInstalls.ts";

/** Sees to it that the instruments are there which the studio and the open project need. */
export function InstrumentBootstrap() {
  const hasProject = sessionStore.use.projectId() !== "";
  useEffect(() => void prepareInstalls(), []);
  return hasProject && <MissingProjectSamplersPrompt />;
}
