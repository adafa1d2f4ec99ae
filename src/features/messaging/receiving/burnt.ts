import * as v from "valibot";
import { maybe, upTo, wireId } from "../kinds/wire-fields.ts";
import { control, type Lack } from "./control.ts";

/**
 * The user has opened a message that may be seen once, on another device. In a group, `by` is its author: any member can write under
 * the same wire id.
 */
export const burnt = control(v.object({ target: wireId, by: maybe(upTo(64)) }), {
  // A device that was off may not have the chat yet.
  async ownCopy({ conversations, messages }, { fields: { target }, from }): Promise<Lack | undefined> {
    const conversation = conversations.byAccount(from);
    const isKnown = conversation !== undefined && (await messages.followBurn(conversation, target, from));
    return isKnown ? undefined : { lacks: "message", wire: target };
  },
  async member({ messages }, { conversation, fields: { by, target }, isOwnCopy }) {
    if (!isOwnCopy || by === undefined || (await messages.followBurn(conversation, target, by)))
      return undefined;
    return { lacks: "message", wire: target };
  },
});
