import {
  type ConfirmedRevision,
  decodeConfirmedRevision,
  decodeWorkingGeneration,
  type WorkingGeneration,
} from "@corvane/project-ops";
import { z } from "zod";

// An edge is a typed catalogue of channels and events between the studio page and the main process. Both sides load the
// same catalogue: the main process checks and serves calls with it, the page makes them with it.

/** What a declared failure looks like on its way to the page. */
export interface EdgeFailure {
  code: string;
  message: string;
  [field: string]: unknown;
}

export interface EdgeFailureSpec<Code extends string = string, Value = EdgeFailure> {
  code: Code;
  schema: z.ZodType<Value>;
}

/** `failure("PROJECT_NOT_FOUND", { projectId: z.string() })` */
export function failure<Code extends string, Extra extends z.core.$ZodLooseShape = Record<never, never>>(
  code: Code,
  extra: Extra = {} as Extra,
) {
  const schema = z.object({ code: z.literal(code), message: z.string(), ...extra });
  return { code, schema } as EdgeFailureSpec<Code, z.infer<typeof schema>>;
}

/** The one failure that every channel has. */
export const invalidRequest = failure("INVALID_REQUEST", { issues: z.array(z.string()) });

declare const resultOf: unique symbol;

type AnyFailureSpec = EdgeFailureSpec<string, { code: string; message: string }>;

export interface EdgeChannelSpec<Args extends unknown[] = never[], Result = unknown> {
  name: string;
  args: z.ZodType<Args>;
  failures: readonly AnyFailureSpec[];
  /** A more expensive check of the decoded arguments; it throws a `ZodError`. */
  deepCheck?: (...args: Args) => void;
  /** The result is declared for the compiler only; neither side checks it at run time. */
  readonly [resultOf]?: Result;
}

/** `channel<[projectId: string], Project>({ name: "localproject/get-project", args: z.tuple([idSchema]) })` */
export function channel<Args extends unknown[], Result>(spec: {
  name: string;
  args: z.ZodType<Args>;
  failures?: readonly AnyFailureSpec[];
  deepCheck?: (...args: Args) => void;
}): EdgeChannelSpec<Args, Result> {
  return { ...spec, failures: [...(spec.failures ?? []), invalidRequest] };
}

export interface EdgeEventSpec<Payload = unknown> {
  name: string;
  payload: z.ZodType<Payload>;
}

export function edgeEvent<Payload>(spec: EdgeEventSpec<Payload>): EdgeEventSpec<Payload> {
  return spec;
}

// biome-ignore lint/suspicious/noExplicitAny: channels of any arguments share one catalogue
export type AnyEdgeChannel = EdgeChannelSpec<any, unknown>;

/** From the operation's name to its channel. */
export type Edge = Record<string, AnyEdgeChannel>;

export type EdgeArgs<Spec> = Spec extends EdgeChannelSpec<infer Args, unknown> ? Args : never;
export type EdgeData<Spec> = Spec extends EdgeChannelSpec<infer _Args, infer Result> ? Result : never;

export type EdgeResult<Data = unknown> = { ok: true; data?: Data } | { ok: false; error: EdgeFailure };

/** A declared failure: thrown by the page's client, and by a handler that wants to answer with one. */
export class EdgeError extends Error {
  override readonly name = "EdgeError";
  readonly failure: EdgeFailure;
  readonly channel: string;

  constructor(failure: EdgeFailure, channel = "") {
    super(failure.message);
    this.failure = failure;
    this.channel = channel;
  }
}

export const idSchema = z.string().min(1);

export const workingGenerationSchema = clockSchema<WorkingGeneration>("a WorkingGeneration", decodeWorkingGeneration);
export const confirmedRevisionSchema = clockSchema<ConfirmedRevision>("a ConfirmedRevision", decodeConfirmedRevision);

function clockSchema<Clock>(label: string, decode: (value: unknown) => Clock | null): z.ZodType<Clock> {
  return z.unknown().transform((value, context) => {
    const decoded = decode(value);
    if (decoded !== null) return decoded;
    context.issues.push({ code: "custom", input: value, message: `expected ${label}, got ${String(value)}` });
    return z.NEVER;
  });
}

/** Binds a rule to the record type that is declared for it: `shape<Project>()(z.object({ … }))`. */
export function shape<Declared>() {
  return (schema: z.ZodType): z.ZodType<Declared> => schema as z.ZodType<Declared>;
}

/** A line for each issue: where it is, and what is wrong there. */
export function issueTexts({ issues }: z.ZodError): string[] {
  return issues.map(({ path, message }) => `${path.map(String).join(".") || "(root)"}: ${message}`);
}
