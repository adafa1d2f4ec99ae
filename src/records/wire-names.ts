/** What accounts, devices, groups and blobs may be called. Peers name them, and the names become parts of keys and paths. */
const accountForm = /^[a-z0-9-]{1,64}$/;
const deviceForm = /^[\w-]{1,64}$/;

/** Far more than any account has. Peers can invent devices, so no more are heard of or remembered for one. */
export const mostDevices = 100;

export function isAccountName(value: unknown): value is string {
  return typeof value === "string" && accountForm.test(value);
}

/** The relay takes an account's name in capitals too. Blocks, chats and sessions know only the one spelling given here. */
export function readAccountName(value: unknown): string | undefined {
  const name = typeof value === "string" ? value.toLowerCase() : undefined;
  return isAccountName(name) ? name : undefined;
}

export function isGroupId(value: unknown): value is string {
  return typeof value === "string" && deviceForm.test(value);
}

/** Of a sender's chain in a group. */
export function isKeyId(value: unknown): value is string {
  return typeof value === "string" && deviceForm.test(value);
}

export function isDeviceName(value: unknown): value is string {
  return typeof value === "string" && deviceForm.test(value);
}

/** Another device of the user hears of no more people who were told "offline". */
export const mostToldOffline = 200;
