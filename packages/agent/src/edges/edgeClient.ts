import { z } from "zod";
import {
  type AnyEdgeChannel,
  type Edge,
  type EdgeArgs,
  type EdgeData,
  EdgeError,
  type EdgeEventSpec,
  type EdgeFailure,
  type EdgeFailureSpec,
  issueTexts,
} from "./edge.ts";

type EdgeInvoke = (channel: string, ...args: unknown[]) => Promise<unknown>;

export type EdgeClient<Served extends Edge> = {
  [Method in keyof Served]: (...args: EdgeArgs<Served[Method]>) => Promise<EdgeData<Served[Method]>>;
};

/** A reply that is no `EdgeResult`: the two sides don't speak the same language. */
export class EdgeResponseError extends Error {
  override readonly name = "EdgeResponseError";

  constructor(channel: string, error: z.ZodError) {
    super(`Invalid ${channel} response: ${issueTexts(error).join("; ")}`);
  }
}

/** One function for each operation of the edge. The bridge is asked for anew on every call, since it may come late. */
export function createEdgeClient<Served extends Edge>(edge: Served, getInvoke: () => EdgeInvoke): EdgeClient<Served> {
  const methods = Object.entries(edge).map(([method, spec]) => {
    const reply = replySchema(spec);
    return [
      method,
      async (...args: unknown[]) => {
        const parsed = reply.safeParse(await getInvoke()(spec.name, ...args));
        if (!parsed.success) throw new EdgeResponseError(spec.name, parsed.error);
        if (!parsed.data.ok) throw new EdgeError(parsed.data.error as EdgeFailure, spec.name);
        return parsed.data.data;
      },
    ];
  });
  return Object.fromEntries(methods);
}

function replySchema({ failures }: AnyEdgeChannel) {
  return z.discriminatedUnion("ok", [
    z.object({ ok: z.literal(true), data: z.unknown().optional() }),
    z.object({ ok: z.literal(false), error: z.union(failures.map(({ schema }) => schema)) }),
  ]);
}

/** The failure's value when the error is that failure, else null. */
export function matchEdgeFailure<Value>(spec: EdgeFailureSpec<string, Value>, error: unknown): Value | null {
  if (!(error instanceof EdgeError) || error.failure.code !== spec.code) return null;
  return spec.schema.safeParse(error.failure).data ?? null;
}

export function subscribeEdgeEvent<Payload, Unsubscribe>(
  subscribe: (event: string, handler: (payload: unknown) => void) => Unsubscribe,
  { name, payload: rule }: EdgeEventSpec<Payload>,
  listener: (payload: Payload) => void,
): Unsubscribe {
  return subscribe(name, (payload) => {
    const parsed = rule.safeParse(payload);
    if (parsed.success) listener(parsed.data);
    else console.warn(`[edge] dropped an invalid ${name} payload`, parsed.error.issues);
  });
}
