import * as v from "valibot";
import { wireId } from "../kinds/wire-fields.ts";
import { control } from "./control.ts";

/** The user has taken a message of theirs away from the others on another device, and it stays among their own. */
export const withdrawn = control(v.object({ target: wireId }), {
  ownCopy({ conversations, messages }, { fields: { target }, from }) {
    const conversation = conversations.byAccount(from);
    // The message begins the chat anew, and is still to come.
    if (!conversation) return { lacks: "message", wire: target };
    return messages.followDeleteForThem(conversation, target);
  },
  async member({ messages }, { conversation, fields: { target }, isOwnCopy }) {
    if (isOwnCopy) await messages.followDeleteForThem(conversation, target);
    return undefined;
  },
});
