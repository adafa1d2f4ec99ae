import type { Relay } from "../relay.ts";
import type { Calls } from "../server/calls.ts";

/** This relay has no push service. It tells devices so, and they stay connected; their push tokens aren't stored. */
export class Push {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/push_token": (call) => {
      this.relay.tokens.caller(call);
      return { fcm: "none" };
    },

    "DELETE /api/push_token/{platform}": (call) => {
      this.relay.tokens.caller(call);
      return {};
    },
  };
}
