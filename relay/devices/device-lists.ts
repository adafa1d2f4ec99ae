/*
 * Takes in the signed device list of an account and gives back the last one it kept. A list has to
 * pass in turn the checks of its shape and owner, its signatures, its completeness and its number
 * before it is stored, so a refused list changes nothing. Once it is stored, the records of
 * departed devices that it no longer names are dropped.
 */
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024, pqSignatureBytes } from "#crypto/primitives/post-quantum.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** The lists in which accounts state their devices. Each one follows on the one before. */
export class DeviceLists {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "PUT /api/devices/list": (call) => {
      const { devices, keys, store, tokens } = this.relay;
      const device = tokens.device(call);
      const { account } = device;
      const { signingKey, pqSigningKey } = keys.of(account);
      const given = call.body.object("dl");
      const sigPq = given.maybeKey("sig_pq", pqSignatureBytes);
      const list = {
        msg: given.text("msg", 100_000),
        ark_kem: given.key("ark_kem", mlKem1024.params.ekBytes),
        sig_ed: given.key("sig_ed", 64),
        ...(sigPq && { sig_pq: sigPq }),
      };
      const parts = deviceCertMsg.parseList(list.msg);
      const ark = readBase64(list.ark_kem);
      // A text that can't be parsed ends here too, since its missing account never equals the
      // caller's. The KEM key travels beside the signed text, which holds only its hash, so the
      // two are compared.
      if (parts?.account !== account || !ark || deviceCertMsg.hex(ark) !== parts.arkKemHash) {
        throw new Refusal(422, "dl_parse");
      }
      if (!deviceTrust.signed(list, deviceTrust.ctxList, { ed: signingKey, pq: pqSigningKey })) {
        throw new Refusal(422, "dl_sig");
      }
      // Contacts reject devices that a list leaves out, so a device that has only just joined must name them all.
      const complete = devices
        .certificates(account)
        .every(([id, cert]) => parts.certs.get(id) === shaHex(cert) && !parts.revoked.has(id));
      if (!complete) devices.refuseIfNew(device);
      // Another device of the account may have been faster.
      const last = this.#row(account);
      // The same number again is refused as well: after 1, another 1 gives dl_seq and 2 may pass.
      if (last && parts.seq <= last.seq) throw new Refusal(409, "dl_seq");
      const before = last && deviceCertMsg.parseList(JSON.parse(last.list).msg);
      if (deviceTrust.skipsAhead(parts, before)) throw new Refusal(422, "dl_parse");
      store.run(
        "INSERT OR REPLACE INTO device_lists (account, seq, list) VALUES (?, ?, ?)",
        account,
        parts.seq,
        JSON.stringify(list),
      );
      // Runs only for a stored list, whose signatures have been checked. Departed devices that
      // still have a certificate in it stay on record.
      devices.forgetDeparted(account, [...parts.certs.keys()]);
      keys.changed(account);
      return { seq: parts.seq };
    },
  };

  of(account: string): Fields | undefined {
    const row = this.#row(account);
    return row && { ...JSON.parse(row.list), seq: row.seq };
  }

  #row(account: string): { seq: number; list: string } | undefined {
    return this.relay.store.get("SELECT seq, list FROM device_lists WHERE account = ?", account);
  }
}
