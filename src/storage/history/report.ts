/** Tells the application what the store couldn't do, or had to mend. */
export type Report = (operation: string, detail: string) => void;

/** What isn't worth failing for is reported instead. */
export function attempt<T>(operation: string, report: Report, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    report(operation, error instanceof Error ? error.message : String(error));
    return undefined;
  }
}
