import type { Relay } from "../relay.ts";
import type { Calls } from "../server/calls.ts";

/** Tells a device that was turned away to erase itself. */
export class Lost {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "PUT /api/lost/verifier": (call) => {
      const { store, tokens } = this.relay;
      const { account } = tokens.caller(call);
      store.run("UPDATE accounts SET lost_verifier = ? WHERE id = ?", call.body.text("verifier"), account);
      return {};
    },

    "GET /api/lost/check/{device}": (call) => {
      const { blocks, tokens } = this.relay;
      const { account } = tokens.caller(call, { blocked: true });
      const device = call.part(0);
      const proof = blocks.of(account, device)?.proof;
      return proof ? { flag: { targets: [device], proof } } : {};
    },
  };
}
