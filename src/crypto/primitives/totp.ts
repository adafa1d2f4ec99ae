import { hmacSha1 } from "./primitives.ts";

/** Six digits that change every half minute, by which whoever shares the secret knows that a device has it too. */
export const vlmTotp = { now, code };

/** At a time in milliseconds. */
function now(secret: Uint8Array, time: number): string {
  return code(secret, Math.floor(time / 30_000));
}

function code(secret: Uint8Array, counter: number): string {
  const message = new DataView(new ArrayBuffer(8));
  message.setBigUint64(0, BigInt(counter));
  const mac = hmacSha1(secret, new Uint8Array(message.buffer));
  const offset = (mac[19] as number) & 15;
  const number = new DataView(mac.buffer, mac.byteOffset).getUint32(offset) & 0x7fffffff;
  return String(number % 1_000_000).padStart(6, "0");
}
