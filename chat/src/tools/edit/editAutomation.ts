import { type EditAutomationOperation, editAutomationInputSchema } from "@corvane/agent-contracts";
import { trackDeviceKind } from "@corvane/page/project/read";
import {
  type AutomationLaneRecord,
  applyProjectOperations,
  type EngineProjectSnapshot,
  findTrack,
  isAudioTrack,
  type ProjectOperation,
  type TrackRecord,
} from "@corvane/project-ops";
import {
  type AutomationPoint,
  effectKindFromInstanceId,
  lookupParamSpec,
  normalizeInsertOrder,
  type ParamSpec,
  type ParamSpecContext,
  parseAutomatableLane,
  pickDefined,
  resolveEffectKindAtSlot,
} from "@corvane/sound-catalog";
import { defineClientTool } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { EditAutomationValidationError } from "../results/toolError.ts";
import { knowsLane, noteWrittenLanes } from "../runs/knownLanes.ts";
import { automatableParams, paramsNamed, withPlainParams } from "./names/automationNames.ts";
import { type EditOptions, runProjectEdit, type TellEdit } from "./runProjectEdit.ts";

export const editAutomationToolEntry = defineClientTool({
  tool: "edit_automation",
  run: (input, context) => runEditAutomation(input ?? {}, context.port, context),
  results: fullReceiptToolResults,
});

interface AutomationEditOptions extends EditOptions {
  /** Without it, lanes count as read. */
  readonly chatId: string | null;
  readonly answerId: string;
}

export async function runEditAutomation(input: unknown, port: ProjectToolPort, options: AutomationEditOptions) {
  const { operations: given } = editAutomationInputSchema.parse(withPlainParams(input));
  const build = (before: EngineProjectSnapshot) => {
    const edits = withFreePlaces(withJumpsKept(given, before), before).map((edit) =>
      edit.op === "create_lane"
        ? { ...edit, lane: { ...edit.lane, target: withFullParam(before, edit.lane.target) } }
        : edit,
    );
    validateAutomationEdits(before, edits);
    refuseUnreadLanes(before, edits, options);
    const operations = edits.map(automationEditToOperation);
    applyProjectOperations(before, operations);
    return operations;
  };
  const tell: TellEdit = ({ revert }, after, before) => {
    // A call that comes a second time changes nothing.
    if (after === before) return;
    noteWrittenLanes(
      options.chatId,
      before.automationLanes ?? [],
      Object.values(revert.afterSnapshots.automationLanes),
    );
  };
  return runProjectEdit(port, options, build, tell);
}

/**
 * Two points at one beat make a jump. A move takes the first of them, and the next one that comes from an earlier beat would lie
 * before it: so the first to go takes along what the last one says.
 */
function withJumpsKept(
  edits: readonly EditAutomationOperation[],
  { automationLanes = [] }: EngineProjectSnapshot,
): readonly EditAutomationOperation[] {
  return edits.map((edit) => {
    if (edit.op !== "move_point") return edit;
    const { laneId, timeBeats, patch } = edit;
    const moves = edits.flatMap((other) =>
      "timeBeats" in other && other.laneId === laneId && other.timeBeats === timeBeats ? [other] : [],
    );
    const lane = automationLanes.find(({ id }) => id === laneId);
    const points = lane?.points.filter((point) => point.timeBeats === timeBeats) ?? [];
    const index = moves.length - 1 - moves.indexOf(edit);
    const [move, point] = [moves[index], points[index]];
    const goTogether = moves.every(
      (other) =>
        other.op === "move_point" && other.patch.timeBeats === patch.timeBeats && (patch.timeBeats ?? 0) > timeBeats,
    );
    if (moves.length < 2 || moves.length > points.length || !goTogether || move?.op !== "move_point" || !point)
      return edit;
    const { value, curveToNext = "linear" } = point;
    return { ...edit, patch: { value, curveToNext, ...pickDefined(move.patch) } };
  });
}

/**
 * Points that all move by a bar go to where the next ones are: those leave first, as the one that has come would be taken for
 * them, and carried on or deleted.
 */
function withFreePlaces(
  edits: readonly EditAutomationOperation[],
  { automationLanes = [] }: EngineProjectSnapshot,
): readonly EditAutomationOperation[] {
  const begun = new Set<EditAutomationOperation>();
  const ordered: EditAutomationOperation[] = [];
  const put = (edit: EditAutomationOperation): void => {
    if (begun.has(edit)) return;
    begun.add(edit);
    if (edit.op === "move_point") {
      const { laneId, patch } = edit;
      const lane = automationLanes.find(({ id }) => id === laneId);
      const isTaken = lane?.points.some(({ timeBeats }) => timeBeats === patch.timeBeats);
      const leaving = edits.filter(
        (other) =>
          (other.op === "delete_point" || (other.op === "move_point" && other.patch.timeBeats !== undefined)) &&
          other.laneId === laneId &&
          other.timeBeats === patch.timeBeats,
      );
      if (isTaken) leaving.forEach(put);
    }
    ordered.push(edit);
  };
  edits.forEach(put);
  return ordered;
}

/** As a clip's notes, points are changed only as the agent has read them: others may have drawn there since. */
function refuseUnreadLanes(
  { automationLanes = [] }: EngineProjectSnapshot,
  edits: readonly EditAutomationOperation[],
  answer: AutomationEditOptions,
): void {
  for (const edit of edits) {
    if (!TAKING_POINTS.has(edit.op) || !("laneId" in edit)) continue;
    const lane = automationLanes.find(({ id }) => id === edit.laneId);
    // Who deletes a lane, or names a single point, needn't know the others.
    if (!lane || knowsLane(answer, lane, edit.op === "replace_points" ? [] : lane.points)) continue;
    throw new EditAutomationValidationError(
      `You haven't read lane "${lane.id}" as it is now, and ${edit.op} could take away what the user has drawn. Nothing was done: read it with inspect_automation (laneId, includePoints: true), edit it in your next answer, and keep what is to stay.`,
      "SNAPSHOT_STALE",
    );
  }
}

const TAKING_POINTS: ReadonlySet<EditAutomationOperation["op"]> = new Set([
  "replace_points",
  "delete_lane",
  "move_point",
  "delete_point",
]);

/** A lane is known by its target, so each parameter is stored under one name. */
function withFullParam(project: EngineProjectSnapshot, target: Target): Target {
  if (!isDeviceTarget(target)) return target;
  const [param, ...others] = paramsNamed(target.param, targetContext(project, target));
  return param && others.length === 0 ? { ...target, param } : target;
}

const OPERATION_TYPES = {
  create_lane: "automation.lane.create",
  delete_lane: "automation.lane.delete",
  set_enabled: "automation.lane.setEnabled",
  set_mode: "automation.mode.set",
  add_point: "automation.point.add",
  move_point: "automation.point.move",
  delete_point: "automation.point.delete",
  replace_points: "automation.points.replace",
} as const satisfies Record<EditAutomationOperation["op"], ProjectOperation["type"]>;

const automationEditToOperation = ({ op, ...fields }: EditAutomationOperation): ProjectOperation =>
  ({ type: OPERATION_TYPES[op], ...fields }) as ProjectOperation;

/** Refuses the first edit that doesn't fit the project as the edits before it leave it. */
export function validateAutomationEdits(
  project: EngineProjectSnapshot,
  edits: readonly EditAutomationOperation[],
): void {
  const lanes = new Map(project.automationLanes?.map((lane) => [lane.id, lane]));
  const requireLane = (laneId: string) => lanes.get(laneId) ?? notFound(`Automation lane not found: ${laneId}`);

  for (const edit of edits) {
    switch (edit.op) {
      case "create_lane":
        if (lanes.has(edit.lane.id)) refuse(`Automation lane already exists: ${edit.lane.id}`);
        validateNewAutomationLane(project, edit.lane);
        lanes.set(edit.lane.id, edit.lane);
        break;
      case "delete_lane":
        requireLane(edit.laneId);
        lanes.delete(edit.laneId);
        break;
      case "set_enabled":
        requireLane(edit.laneId);
        break;
      case "set_mode":
        requireTrack(project, edit.trackId);
        break;
      default: {
        const lane = requireLane(edit.laneId);
        lanes.set(lane.id, { ...lane, points: changedPoints(project, lane, edit) });
      }
    }
  }
}

type PointEdit = Extract<EditAutomationOperation, { op: `${string}_point` | "replace_points" }>;

function changedPoints(
  project: EngineProjectSnapshot,
  lane: AutomationLaneRecord,
  edit: PointEdit,
): readonly AutomationPoint[] {
  const { points, target } = lane;
  const inRange = (...added: readonly AutomationPoint[]) => {
    assertPointsInParamRange(requireParamSpec(target, targetContext(project, target)), edit.op, added);
    return added;
  };
  if (edit.op === "add_point") return [...points, ...inRange(edit.point)];
  if (edit.op === "replace_points") return inRange(...edit.points);

  const index = points.findIndex(({ timeBeats }) => timeBeats === edit.timeBeats);
  const point = points[index] ?? notFound(`Automation point not found at beat ${edit.timeBeats}`);
  if (edit.op === "delete_point") return points.filter(({ timeBeats }) => timeBeats !== edit.timeBeats);
  return points.with(index, inRange({ ...point, ...pickDefined(edit.patch) })[0]!);
}

function validateNewAutomationLane(project: EngineProjectSnapshot, lane: AutomationLaneRecord): void {
  const { target } = lane;
  if (target.kind !== "master") requireTarget(requireTrack(project, target.trackId), target);
  const context = targetContext(project, target);
  assertPointsInParamRange(requireParamSpec(target, context), "create_lane point", lane.points);
  try {
    parseAutomatableLane(lane, context);
  } catch (error) {
    refuse((error instanceof Error && error.message) || "Invalid automation lane");
  }
}

type Target = AutomationLaneRecord["target"];
type DeviceTarget = Extract<Target, { kind: "effect" | "effectInstance" | "instrument" }>;

const isDeviceTarget = (target: Target): target is DeviceTarget =>
  target.kind === "effect" || target.kind === "effectInstance" || target.kind === "instrument";

function requireTarget(track: TrackRecord, target: Target): void {
  const insertOrder = normalizeInsertOrder(track.effects?.insertOrder);
  switch (target.kind) {
    case "instrument":
    case "midi":
      if (isAudioTrack(track) || trackDeviceKind(track) === "drums") {
        refuse("Instrument automation requires a synth or sampler track");
      }
      break;
    case "effectInstance": {
      const id = target.effectInstanceId;
      const kind = effectKindFromInstanceId(id) ?? notFound(`Unknown effect instance id "${id}"`);
      if (!insertOrder.includes(kind)) notFound(`Effect instance "${id}" is not installed on track ${track.id}`);
      break;
    }
    case "effect":
      if (!resolveEffectKindAtSlot(insertOrder, target.slot)) {
        notFound(`Effect automation slot ${target.slot} has no installed effect on track ${track.id}`);
      }
  }
}

function targetContext(project: EngineProjectSnapshot, target: Target): ParamSpecContext {
  const track = target.kind === "master" ? undefined : findTrack(project, target.trackId);
  if (!track) return {};
  const deviceKind = trackDeviceKind(track);
  if (target.kind === "effectInstance") {
    return { deviceKind, effectKind: effectKindFromInstanceId(target.effectInstanceId) };
  }
  if (target.kind !== "effect") return { deviceKind };
  return {
    deviceKind,
    effectKind: resolveEffectKindAtSlot(normalizeInsertOrder(track.effects?.insertOrder), target.slot),
  };
}

function requireParamSpec(target: Target, context: ParamSpecContext): ParamSpec {
  const spec = lookupParamSpec(target, context);
  // A drum kit and a send level have a range each, but nothing that a lane could move.
  if (spec && !spec.targetId.startsWith("instrument.drums.") && !spec.targetId.endsWith(".sendLevel")) return spec;
  const reason = "Automation target is outside the ParamSpec allowlist or missing effect/device context";
  if (target.kind === "midi") return refuse(`${reason}: the controllers are 1, 7 and 10`);
  if (!isDeviceTarget(target)) return refuse(reason);
  const meant = paramsNamed(target.param, context);
  const names = (meant.length > 0 ? meant : automatableParams(context)).join(", ");
  return refuse(names ? `${reason}: "${target.param}" must be one of ${names}` : reason);
}

function assertPointsInParamRange(
  { min, max, targetId }: ParamSpec,
  label: string,
  points: readonly AutomationPoint[],
): void {
  const outside = points.find(({ value }) => value < min || value > max);
  if (outside) {
    refuse(`${label} value ${outside.value} is outside ParamSpec range [${min}, ${max}] for ${targetId}`);
  }
}

const requireTrack = (project: EngineProjectSnapshot, trackId: string): TrackRecord =>
  findTrack(project, trackId) ?? notFound(`Track not found: ${trackId}`);

function refuse(message: string): never {
  throw new EditAutomationValidationError(message);
}

function notFound(message: string): never {
  throw new EditAutomationValidationError(message, "ENTITY_NOT_FOUND");
}
