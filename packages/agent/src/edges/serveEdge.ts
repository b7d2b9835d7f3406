/*
 * Makes request channels out of an edge, a table of methods that each have a channel name, a rule
 * for their arguments and the failures they may answer. serveEdge builds the function that checks
 * a call, runs its handler and answers with a record; an error that the method doesn't declare
 * rejects the call instead. registerEdge ties such a function to a registry, and sendEdgeEvent
 * goes the other way, towards a page.
 */
import { z } from "zod";
import {
  type Edge,
  type EdgeArgs,
  type EdgeData,
  EdgeError,
  type EdgeEventSpec,
  type EdgeFailure,
  type EdgeResult,
  issueTexts,
} from "./edge.ts";

export type EdgeHandlers<Served extends Edge> = {
  [Method in keyof Served]: (
    ...args: EdgeArgs<Served[Method]>
  ) => EdgeData<Served[Method]> | Promise<EdgeData<Served[Method]>>;
};

interface ServeEdgeOptions {
  deepChecks: boolean;
  /** Turns an error of the area into its failure value, or into nothing when it doesn't know the error. */
  failureOf?: (error: unknown) => EdgeFailure | undefined;
}

export type ServeEdgeCall = (channel: string, args: readonly unknown[]) => Promise<EdgeResult>;

export function serveEdge<Served extends Edge>(
  edge: Served,
  handlers: EdgeHandlers<Served>,
  { deepChecks, failureOf }: ServeEdgeOptions,
): ServeEdgeCall {
  // Calls come in by channel name, while the edge and its handlers are keyed by method.
  const methods = new Map(Object.entries(edge).map(([method, spec]) => [spec.name, method]));

  return async (channel, args) => {
    const method = methods.get(channel);
    if (method === undefined) throw new Error(`Unknown edge channel ${channel}`);
    const { args: rule, deepCheck, failures } = edge[method];

    const parsed = rule.safeParse(fillUp(args, rule));
    if (!parsed.success) return invalid(parsed.error);
    // Gets the parsed arguments, so it can rely on their shape. Only its ZodErrors become an
    // INVALID_REQUEST; others reject the call.
    if (deepChecks && deepCheck) {
      try {
        deepCheck(...parsed.data);
      } catch (error) {
        if (error instanceof z.ZodError) return invalid(error);
        throw error;
      }
    }

    try {
      // Without the await, a rejected promise would slip past the catch below.
      return { ok: true, data: await handlers[method](...parsed.data) };
    } catch (error) {
      const value = error instanceof EdgeError ? error.failure : failureOf?.(error);
      // A failure whose code the method doesn't declare is dropped, and the original error is
      // thrown on.
      if (value && failures.some(({ code }) => code === value.code)) return { ok: false, error: value };
      throw error;
    }
  };
}

/** Callers may leave out trailing optional arguments; a tuple rule wants a place for each. */
function fillUp(args: readonly unknown[], rule: z.ZodType): unknown[] {
  const length = rule instanceof z.ZodTuple ? rule.def.items.length : 0;
  // One argument for a tuple of three gets two undefined behind it. Surplus arguments stay, for
  // the rule to judge.
  return [...args, ...Array<undefined>(Math.max(0, length - args.length)).fill(undefined)];
}

function invalid(error: z.ZodError): EdgeResult {
  const issues = issueTexts(error);
  return { ok: false, error: { code: "INVALID_REQUEST", message: `Invalid request: ${issues.join("; ")}`, issues } };
}

/** The request registry of the desktop: one handler for each channel name. */
interface EdgeRegistry<Event> {
  handle(channel: string, handler: (event: Event, ...args: unknown[]) => Promise<unknown>): void;
}

export function registerEdge<Event>(
  registry: EdgeRegistry<Event>,
  edge: Edge,
  serve: (channel: string, args: readonly unknown[], event: Event) => Promise<EdgeResult>,
  authorize: (event: Event) => void,
): void {
  for (const { name } of Object.values(edge)) {
    registry.handle(name, async (event, ...args) => {
      // Comes first, so that a throw here rejects the call before any argument is looked at.
      authorize(event);
      return serve(name, args, event);
    });
  }
}

export function sendEdgeEvent<Payload>(
  page: { send(channel: string, payload: unknown): void },
  event: EdgeEventSpec<Payload>,
  payload: Payload,
): void {
  page.send(event.name, payload);
}
