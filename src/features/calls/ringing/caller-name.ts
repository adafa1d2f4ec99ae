import type { AppState } from "#core/hall.ts";
import type { CallSession } from "../engine/call-session.ts";

type Caller = Pick<CallSession, "incoming" | "peer" | "show">;

/** Either side may wish that a caller isn't named. Whom the user calls always is. */
export function isIdentityShown({ settings }: AppState, { incoming, show }: Caller): boolean {
  return !incoming || (show && !settings.callHidePeerIdentity);
}

/** The name on a call's screen, bar and notices. None when that is hidden, or there is no chat with them. */
export function callerName(app: AppState, call: Caller): string | undefined {
  const chat = isIdentityShown(app, call) ? app.conversations.byAccount(call.peer) : undefined;
  return chat && app.contacts.contactDisplay(chat.contact);
}
