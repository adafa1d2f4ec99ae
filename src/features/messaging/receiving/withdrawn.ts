import * as v from "valibot";
import { wireId } from "../kinds/wire-fields.ts";
import { control } from "./control.ts";

/** The user has taken a message of theirs away from the others on another device, and it stays among their own. */
export const withdrawn = control(v.object({ target: wireId }), {
  async ownCopy({ conversations, messages, takenBack }, { fields: { target }, from }) {
    const conversation = conversations.byAccount(from);
    if (conversation) await messages.followDeleteForThem(conversation, target);
    else takenBack.noteUnsent(target);
  },
  async member({ messages }, { conversation, fields: { target }, isOwnCopy }) {
    if (isOwnCopy) await messages.followDeleteForThem(conversation, target);
    return undefined;
  },
});
