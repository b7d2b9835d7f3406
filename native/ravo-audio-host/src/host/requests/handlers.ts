import type { SidecarReply, SidecarRequestType } from "@corvane/agent/audioEngine";
import type { Members } from "../members.ts";

/** Serves one type of request. What it throws becomes the refusal. */
export type Handler<Type extends SidecarRequestType> = (
  members: Members,
  /** The request's own id, by which it may be cancelled. */
  id: string,
) => SidecarReply<Type> | Promise<SidecarReply<Type>>;

export type Handlers<Types extends SidecarRequestType = SidecarRequestType> = { [Type in Types]: Handler<Type> };
