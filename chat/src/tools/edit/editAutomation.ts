/*
 * Checks a list of automation edits against the project and turns them into operations that leave
 * the points where the agent meant them. Validation walks through the edits in order on its own
 * map of lanes. What is left in that map is then compared with a trial run of the operations, and
 * a lane whose points come out differently gets a replacement at the end of the batch. Parameter
 * names must be completed before either, so that validation and operations speak of the same
 * target. Once the project has changed, the written lanes are noted under the chat's id.
 */
import { type EditAutomationOperation, editAutomationInputSchema } from "@corvane/agent-contracts";
import { trackDeviceKind } from "@corvane/page/project/read";
import {
  type AutomationLaneRecord,
  applyProjectOperations,
  type EngineProjectSnapshot,
  findAutomationLane,
  findTrack,
  isAudioTrack,
  ProjectOpError,
  type ProjectOperation,
  sortAutomationPoints,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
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
  // Only a list of points that is too long gets wording of its own, be it in a new lane or in an
  // edit. Returning undefined leaves the schema's message for other issues.
  const { operations: given } = editAutomationInputSchema.parse(withPlainParams(input), {
    // Where they stand is added behind it.
    error: ({ code, path }) =>
      code === "too_big" && path?.at(-1) === "points" ? `${WAY_PAST_FULL_LANE} Too many stand` : undefined,
  });
  const build = (before: EngineProjectSnapshot) => {
    // Only `create_lane` brings a target with it. The other edits name an existing lane by its id,
    // or a track.
    const edits = given.map((edit) =>
      edit.op === "create_lane"
        ? { ...edit, lane: { ...edit.lane, target: withFullParam(before, edit.lane.target) } }
        : edit,
    );
    // This has to run before the check for unread lanes, which skips ids it can't find: an edit of
    // a missing lane is refused here as not found.
    const meant = validateAutomationEdits(before, edits);
    refuseUnreadLanes(before, edits, options);
    return withPointsAsMeant(before, edits.map(automationEditToOperation), meant);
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

/** A pad that ducks under each kick takes 512 points within some 64 bars. */
const WAY_PAST_FULL_LANE = `A lane holds ${AUTOMATION_MAX_POINTS_PER_LANE} points at most. For more, divide the clips between the track and a copy of it, which has lanes of its own. The master can't be copied: there, give the tracks lanes instead.`;

/**
 * The agent names points by the beats at which it has read them, but operations take what is there by then, such as a point that
 * an earlier one has moved there. Where that comes out otherwise, the lane's points are written as they were meant.
 */
function withPointsAsMeant(
  before: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  meant: readonly AutomationLaneRecord[],
): readonly ProjectOperation[] {
  // A trial run: the snapshot serves for the comparison below and is then dropped, while the
  // operations are returned to be applied later.
  const { snapshot } = applyProjectOperations(before, operations);
  // Goes through the lanes that validation has left, so a lane deleted by the batch gets no
  // replacement that would look for it in vain.
  const others = meant.flatMap(({ id: laneId, points: unsorted }): ProjectOperation[] => {
    // Validation appends new points at the end and leaves moved ones at their old index. Unsorted,
    // a mere difference in order would count as a difference in content.
    const points = sortAutomationPoints(unsorted);
    const isAsMeant = valuesEqual(points, findAutomationLane(snapshot, laneId)?.points);
    return isAsMeant ? [] : [{ type: "automation.points.replace", laneId, points }];
  });
  return [...operations, ...others];
}

/** As a clip's notes, points are changed only as the agent has read them: others may have drawn there since. */
function refuseUnreadLanes(
  { automationLanes = [] }: EngineProjectSnapshot,
  edits: readonly EditAutomationOperation[],
  answer: AutomationEditOptions,
): void {
  for (const edit of edits) {
    // Membership in the set doesn't narrow the type, so the test for `laneId` is what lets the
    // compiler accept the lines below.
    if (!TAKING_POINTS.has(edit.op) || !("laneId" in edit)) continue;
    // Searches the project as it was before the batch. A lane that an earlier edit of the same
    // list creates isn't found, and needs no reading, since the agent has just written it.
    const lane = automationLanes.find(({ id }) => id === edit.laneId);
    // Who deletes a lane, or names a single point, needn't know the others.
    if (!lane || knowsLane(answer, lane, edit.op === "replace_points" ? [] : lane.points)) continue;
    // One such lane refuses the whole list, because this is thrown before any operation has been
    // made.
    throw new EditAutomationValidationError(
      `You haven't read lane "${lane.id}" as it is now, and ${edit.op} could take away what the user has drawn. Nothing was done: read it with inspect_automation (laneId, includePoints: true), edit it in your next answer, and keep what is to stay.`,
      "SNAPSHOT_STALE",
    );
  }
}

/**
 * The edits that can remove or shift points which are already there. Adding a point keeps the
 * others, and switching a lane or a mode doesn't touch points, so those may go ahead unread.
 */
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
  // A name is replaced only if it fits exactly one parameter. If it fits none or several, the
  // target stays as given, and `requireParamSpec` later decides on it and can list the candidates.
  return param && others.length === 0 ? { ...target, param } : target;
}

/**
 * `satisfies` makes the compiler demand an entry for each kind of edit, and check that each value
 * is a known operation type.
 */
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

/**
 * Swaps `op` for `type` and passes the other fields on unchanged. Because of the cast, the
 * compiler won't report a field whose name differs between edit and operation.
 */
const automationEditToOperation = ({ op, ...fields }: EditAutomationOperation): ProjectOperation =>
  ({ type: OPERATION_TYPES[op], ...fields }) as ProjectOperation;

/** Refuses the first edit that doesn't fit the project as the edits before it leave it. Returns the lanes as they are then. */
function validateAutomationEdits(
  project: EngineProjectSnapshot,
  edits: readonly EditAutomationOperation[],
): readonly AutomationLaneRecord[] {
  // Holds the point objects themselves, not their beats, since two points can share a beat. It has
  // to be one set for the whole list, and points must be handed on uncopied, or they would no
  // longer be recognized.
  const edited = new Set<AutomationPoint>();
  // The edits change this map and not the project. If the project has no lanes, `undefined` gives
  // an empty map.
  const lanes = new Map(project.automationLanes?.map((lane) => [lane.id, lane]));
  const requireLane = (laneId: string) => lanes.get(laneId) ?? notFound(`Automation lane not found: ${laneId}`);

  for (const edit of edits) {
    switch (edit.op) {
      case "create_lane":
        // Looks at the lanes as they are by now: an id that was deleted earlier in the list may be
        // used again, and a lane created here can be edited by what follows.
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
        // None of these edits adds or removes a track, so looking in the unchanged project is
        // enough.
        requireTrack(project, edit.trackId);
        break;
      default: {
        const lane = requireLane(edit.laneId);
        // Puts a new lane object in the map, so that the next edit builds on these points while
        // the lane in the project keeps its own.
        lanes.set(lane.id, { ...lane, points: changedPoints(project, lane, edit, edited) });
      }
    }
  }
  return [...lanes.values()];
}

/**
 * The pattern covers adding, moving and deleting a point. `replace_points` ends in "points", so it
 * has to be named separately.
 */
type PointEdit = Extract<EditAutomationOperation, { op: `${string}_point` | "replace_points" }>;

/** `edited` are the points that earlier edits have added or changed: one that is as it was read is meant before them. */
function changedPoints(
  project: EngineProjectSnapshot,
  lane: AutomationLaneRecord,
  edit: PointEdit,
  edited: Set<AutomationPoint>,
): readonly AutomationPoint[] {
  const { points, target } = lane;
  // Returns the very objects it was given, which `edited` relies on. The parameter is looked up
  // only when this is called, so deleting a point needs neither a valid target nor a value in
  // range.
  const inRange = (...added: readonly AutomationPoint[]) => {
    assertPointsInParamRange(requireParamSpec(target, targetContext(project, target)), edit.op, added);
    return added;
  };
  if (edit.op === "replace_points") return inRange(...edit.points);
  if (edit.op === "add_point") {
    // Counts the points as earlier edits have left them, so a full lane takes a new point if one
    // was deleted before it in the same list.
    if (points.length >= AUTOMATION_MAX_POINTS_PER_LANE) {
      throw new ProjectOpError("Automation lane exceeds max points.", "22023", undefined, WAY_PAST_FULL_LANE);
    }
    edited.add(edit.point);
    return [...points, ...inRange(edit.point)];
  }

  const there = points.filter(({ timeBeats }) => timeBeats === edit.timeBeats);
  // Take points at beats 4 and 8, an edit that moves 4 to 8, and one that deletes 8. Two points
  // now stand at 8, but the moved one is in `edited`, so only the one read at 8 is deleted. Had
  // the lane held just the point at 4, `asRead` would be empty, and the moved point itself would
  // be meant.
  const asRead = there.filter((point) => !edited.has(point));
  const named = asRead.length > 0 ? asRead : there;
  // The default is evaluated only if `named` is empty, which makes it the refusal for a beat
  // without a point.
  const [point = notFound(`Automation point not found at beat ${edit.timeBeats}`)] = named;
  // If several untouched points share the beat, deleting takes them all, whereas a move takes just
  // the first.
  if (edit.op === "delete_point") return points.filter((each) => !named.includes(each));
  const moved = { ...point, ...pickDefined(edit.patch) };
  edited.add(moved);
  // The moved point keeps its old index even if its beat now lies behind others.
  // `withPointsAsMeant` sorts before it compares.
  return points.with(points.indexOf(point), inRange(moved)[0]!);
}

function validateNewAutomationLane(project: EngineProjectSnapshot, lane: AutomationLaneRecord): void {
  const { target } = lane;
  // The master is no track, so there is nothing to look up for it, and it goes straight on to the
  // parameter check.
  if (target.kind !== "master") requireTarget(requireTrack(project, target.trackId), target);
  const context = targetContext(project, target);
  assertPointsInParamRange(requireParamSpec(target, context), "create_lane point", lane.points);
  // Called for what it throws, as its result isn't used. The catch turns that into this tool's
  // validation error and keeps the message if there is one.
  try {
    parseAutomatableLane(lane, context);
  } catch (error) {
    refuse((error instanceof Error && error.message) || "Invalid automation lane");
  }
}

type Target = AutomationLaneRecord["target"];
type DeviceTarget = Extract<Target, { kind: "effect" | "effectInstance" | "instrument" }>;

/**
 * As a type guard it also gives access to `param`, which the callers read after it.
 */
const isDeviceTarget = (target: Target): target is DeviceTarget =>
  target.kind === "effect" || target.kind === "effectInstance" || target.kind === "instrument";

/**
 * Checks that the track has the device or effect which the target names. Kinds without a case here
 * pass, and are left to `requireParamSpec`.
 */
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
      // An instance id stands for a kind of effect, so it counts as installed when that kind is in
      // the track's insert order.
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
  // Doesn't refuse anything: for the master, or a track that isn't found, the context is empty,
  // and the lookup of the parameter decides what that means.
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
  // If the given name fits some parameters, those are listed, otherwise the ones that can be
  // automated in this context. If there are none either, the reason stands alone.
  const names = (meant.length > 0 ? meant : automatableParams(context)).join(", ");
  return refuse(names ? `${reason}: "${target.param}" must be one of ${names}` : reason);
}

function assertPointsInParamRange(
  { min, max, targetId }: ParamSpec,
  label: string,
  points: readonly AutomationPoint[],
): void {
  // Both ends belong to the range: with 0 to 1, the values 0 and 1 pass and 1.01 is refused. The
  // first point outside is the one reported, and an empty list passes.
  const outside = points.find(({ value }) => value < min || value > max);
  if (outside) {
    refuse(`${label} value ${outside.value} is outside ParamSpec range [${min}, ${max}] for ${targetId}`);
  }
}

const requireTrack = (project: EngineProjectSnapshot, trackId: string): TrackRecord =>
  findTrack(project, trackId) ?? notFound(`Track not found: ${trackId}`);

/**
 * The return type `never` lets this stand behind `??`, and tells the compiler that code after a
 * call isn't reached, so checked values are narrowed without an `else`.
 */
function refuse(message: string): never {
  throw new EditAutomationValidationError(message);
}

function notFound(message: string): never {
  throw new EditAutomationValidationError(message, "ENTITY_NOT_FOUND");
}
