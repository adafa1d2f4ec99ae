/** What a post or an echo can be reported for, by the service's word for it. */
export const reportReasons: ReadonlyMap<string, string> = new Map([
  ["abuse", "Abuse or harassment"],
  ["hate", "Hate"],
  ["sexual", "Sexual content"],
  ["violence", "Violence"],
  ["self_harm", "Self-harm"],
  ["child", "A child at risk"],
  ["spam", "Spam"],
  ["illegal", "Against the law"],
  ["impersonation", "Pretending to be someone else"],
  ["other", "Something else"],
]);
