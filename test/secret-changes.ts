import type { Phone } from "./phone.ts";

/** Does this right after the phone has changed so many secrets, counted from the one of this name. */
export function afterChanges(
  { platform }: Phone,
  count: number,
  first: string,
  act: () => Promise<unknown>,
): Promise<void> {
  const { secrets } = platform;
  const { remove, write } = secrets;
  let done = 0;
  return new Promise((resolve, reject) => {
    const after = async (name: string, work: Promise<void>) => {
      await work;
      if ((done > 0 || name.endsWith(first)) && ++done === count) act().then(() => resolve(), reject);
    };
    Object.assign(secrets, {
      write: (name: string, text: string) => after(name, write.call(secrets, name, text)),
      remove: (name: string) => after(name, remove.call(secrets, name)),
    });
  });
}
