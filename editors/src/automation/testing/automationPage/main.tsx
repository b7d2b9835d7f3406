// A track's lanes as the arrangement shows them, over a real project, for tests in the real browser.
import "./page.css";
import { resolveTheme } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  type ProjectListState,
  selectionSlice,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice, useProjectView } from "@corvane/page/project/read";
import {
  catalogSlice,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
  sessionStore,
} from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, trackStyle } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { confirmedRevision, type EngineProjectSnapshot, type ProjectOperation } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import {
  AddAutomationMenu,
  AutomationLaneEditor,
  AutomationPresencePip,
  createAutomationLane,
  findLaneForTargetOption,
  isLaneEnabled,
  listAutomationTargets,
  replaceAutomationLaneTarget,
  setAutomationLaneEnabled,
  submitAutomationOps,
} from "../../index.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice],
);
appStorePort.bind(root.api);
transportPort.bind({
  read: () => ({ tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 }),
  apply: () => {},
});
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

const notices: string[] = [];
const projectId = () => sessionStore.getState().projectId ?? "";

Object.assign(globalThis, {
  probe: {
    notices,
    undo: undoLastChange,
    submit: (...ops: ProjectOperation[]) => submitAutomationOps(projectId(), ops),
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

function AutomationPage() {
  const project = useProjectView();
  const track = project.tracks.get(project.trackOrder[0] ?? "");
  if (!track) return <main />;
  const options = listAutomationTargets(track, "synth");
  const lanes = (project.automationLanesByTrack.get(track.id) ?? []).map((id) => project.automationLanes.get(id)!);
  const optionOf = (lane: (typeof lanes)[0]) => options.find((option) => findLaneForTargetOption([lane], option));
  const usedKeys = new Set(lanes.flatMap((lane) => optionOf(lane)?.key ?? []));
  return (
    <main style={trackStyle(3)}>
      {lanes.map((lane) => {
        const option = optionOf(lane);
        return (
          <section key={lane.id} className="strip" aria-label={option?.label}>
            <header>
              <AddAutomationMenu
                label="Automation"
                options={options}
                selectedKey={option?.key}
                usedKeys={usedKeys}
                onSelect={(key) => {
                  const { target, ...context } = options.find((each) => each.key === key)!;
                  void replaceAutomationLaneTarget({
                    projectId: projectId(),
                    lane,
                    target,
                    context,
                    fromContext: option,
                  });
                }}
              />
              <span className="gauge" style={{ width: 60 }}>
                <AutomationPresencePip
                  inline
                  presence={isLaneEnabled(lane) ? "following" : "overridden"}
                  controlLabel={option?.label ?? ""}
                  onReenable={() => void setAutomationLaneEnabled(projectId(), lane.id, true)}
                />
                −5.2
              </span>
            </header>
            <AutomationLaneEditor
              lane={lane}
              projectId={projectId()}
              width={640}
              pixelsPerBeat={40}
              scrollX={0}
              snapBeats={0.5}
              paramContext={option}
            />
          </section>
        );
      })}
      <AddAutomationMenu
        mode="add"
        label="Add automation"
        options={options}
        usedKeys={usedKeys}
        onSelect={(key) => {
          const { target, staticValue, ...context } = options.find((each) => each.key === key)!;
          const lane = { projectId: projectId(), laneId: crypto.randomUUID(), target, context, staticValue };
          void createAutomationLane({ ...lane, playheadBeat: 2 });
        }}
      />
    </main>
  );
}

const adapter = { notify: (_: string, message: string) => notices.push(message) } as unknown as PlatformAdapter;

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme(location.hash.slice(1) || "studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <PlatformAdapterContext value={adapter}>
      <AutomationPage />
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
