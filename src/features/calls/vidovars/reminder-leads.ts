/** How many minutes before a planned call the user can be reminded, with their words. */
export const reminderLeads: ReadonlyMap<number, string> = new Map([
  [5, "5 Minutes"],
  [10, "10 Minutes"],
  [30, "30 Minutes"],
  [60, "1 Hour"],
  [180, "3 Hours"],
]);
