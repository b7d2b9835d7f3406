import type { CallOf, PlainChannel, PlainEdge, PlainEvent } from "./plain/plainEdge.ts";

type Unchecked<Args extends unknown[]> = { [Index in keyof Args]: unknown };
type Answer<Channel> = Awaited<ReturnType<CallOf<Channel>>>;

/** They check their arguments themselves: whatever the types promise, a page can send anything. */
type PlainHandlers<Request, Served extends PlainEdge> = {
  [Method in keyof Served]: (
    request: Request,
    ...args: Unchecked<Parameters<CallOf<Served[Method]>>>
  ) => Answer<Served[Method]> | Promise<Answer<Served[Method]>>;
};

/** What a success carries in an answer that can also be a failure. */
type ContentOf<Result> = Result extends { ok: true; data: infer Data }
  ? Data
  : Result extends { ok: true; value?: infer Value }
    ? Value
    : never;

/** As `PlainHandlers`, for an edge whose answers are all wrapped in the same way. */
type WrappedHandlers<Request, Served extends PlainEdge> = {
  [Method in keyof Served]: (
    request: Request,
    ...args: Unchecked<Parameters<CallOf<Served[Method]>>>
  ) => ContentOf<Answer<Served[Method]>> | Promise<ContentOf<Answer<Served[Method]>>>;
};

interface PlainRegistry<Request> {
  handle(channel: string, handler: (request: Request, ...args: unknown[]) => unknown): void;
}

interface PlainEdgeRules<Request, Served extends PlainEdge> {
  /** Throws for a caller that isn't the studio's page. */
  assertTrustedSender: (request: Request) => void;
  /** Answered whoever asks. */
  openToAll?: readonly (keyof Served)[];
  /** What a stranger is answered, where the call isn't to fail. */
  refusals?: { readonly [Method in keyof Served]?: Answer<Served[Method]> };
  /** For channels that answer their failures, a stranger's included. Without it they reject the call. */
  answerFailure?: (error: unknown, channel: string) => Answer<Served[keyof Served]>;
}

/** Registers a handler for each channel of the edge. A stranger's call reaches none but those that are open to all. */
export function registerPlainEdge<Request, Served extends PlainEdge>(
  registry: PlainRegistry<Request>,
  edge: Served,
  handlers: NoInfer<PlainHandlers<Request, Served>>,
  { assertTrustedSender, openToAll = [], refusals = {}, answerFailure }: PlainEdgeRules<Request, Served>,
): void {
  for (const [method, { name }] of Object.entries<PlainChannel>(edge)) {
    const handler = handlers[method] as (request: Request, ...args: unknown[]) => unknown;
    const fail = (error: unknown) => {
      if (answerFailure) return answerFailure(error, name);
      throw error;
    };
    registry.handle(name, (request, ...args) => {
      try {
        if (!openToAll.includes(method)) assertTrustedSender(request);
      } catch (error) {
        return method in refusals ? refusals[method] : fail(error);
      }
      try {
        const answer = handler(request, ...args);
        return answer instanceof Promise ? answer.catch(fail) : answer;
      } catch (error) {
        return fail(error);
      }
    });
  }
}

/** `wrap` runs the work, sender check included, and puts into one record what came of it. */
export function registerWrappedEdge<Request, Served extends PlainEdge>(
  registry: PlainRegistry<Request>,
  edge: Served,
  handlers: NoInfer<WrappedHandlers<Request, Served>>,
  {
    assertTrustedSender,
    wrap,
  }: Pick<PlainEdgeRules<Request, Served>, "assertTrustedSender"> & {
    wrap: (work: () => unknown, channel: string) => unknown;
  },
): void {
  for (const [method, { name }] of Object.entries<PlainChannel>(edge)) {
    const handler = handlers[method] as (request: Request, ...args: unknown[]) => unknown;
    registry.handle(name, (request, ...args) =>
      wrap(() => {
        assertTrustedSender(request);
        return handler(request, ...args);
      }, name),
    );
  }
}

export function sendPlainEvent<Payload>(
  page: { send(channel: string, ...payload: unknown[]): void },
  { name }: PlainEvent<Payload>,
  ...payload: [Payload] extends [undefined] ? [] : [Payload]
): void {
  page.send(name, ...payload);
}
