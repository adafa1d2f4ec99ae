/** The address under which a session is kept: a peer's account as a whole, or one device of it. */
export function sessionAddress(peer: string, device?: string): string {
  return device === undefined ? peer : `${peer}|${device}`;
}
