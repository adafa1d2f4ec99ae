import type { Relay } from "../relay.ts";
import type { Calls } from "../server/calls.ts";

/**
 * This relay has no push service that could wake a device. It says so, and devices stay connected; where they
 * could be woken is nothing that it needs to keep.
 */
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
