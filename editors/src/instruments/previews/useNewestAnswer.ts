import { useEffect, useState } from "react";

interface WithStatus<Status extends string> {
  readonly status: Status;
}

/**
 * What `ask` answers for the key, which is asked again whenever `subscribe` tells of a change. A ready answer stays until
 * a newer one is there, and one that was overtaken is never shown.
 */
export function useNewestAnswer<Content extends object, Status extends string>(
  key: string | null,
  ask: (key: string) => Promise<Content & WithStatus<Status>>,
  nothing: Content,
  subscribe?: (listener: () => void) => () => void,
): Content & WithStatus<Status | "idle" | "loading"> {
  const [shown, setShown] = useState<Content & WithStatus<Status | "idle" | "loading">>({ ...nothing, status: "idle" });

  useEffect(() => {
    if (key === null) {
      setShown({ ...nothing, status: "idle" });
      return undefined;
    }
    let newest = 0;
    const request = () => {
      newest += 1;
      const own = newest;
      setShown((before) => (before.status === "ready" ? before : { ...nothing, status: "loading" }));
      void ask(key).then((answer) => {
        if (own === newest) setShown(answer);
      });
    };
    request();
    const unsubscribe = subscribe?.(request);
    return () => {
      newest = 0;
      unsubscribe?.();
    };
  }, [key, ask, nothing, subscribe]);
  return shown;
}
