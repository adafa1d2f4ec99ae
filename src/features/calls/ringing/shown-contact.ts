import type { AppState } from "#core/hall.ts";
import type { Contact } from "#records/conversation.ts";
import type { CallSession } from "../engine/call-session.ts";

type Caller = Pick<CallSession, "incoming" | "peer" | "show">;

/** Either side may wish that a caller isn't named. Whom the user calls always is. */
export function isIdentityShown({ settings }: AppState, { incoming, show }: Caller): boolean {
  return !incoming || (show && !settings.callHidePeerIdentity);
}

/** Whom a call's screen and notice may name. Nobody when that is hidden, or there is no chat with them. */
export function shownContact(app: AppState, call: Caller): Contact | undefined {
  return isIdentityShown(app, call) ? app.conversations.byAccount(call.peer)?.contact : undefined;
}
