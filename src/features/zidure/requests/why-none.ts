/** `takes`: whether the user's @handle takes requests, if they have one. */
export function whyNone(takes: boolean | undefined): string {
  if (takes === undefined)
    return "People can ask to talk to a profile. Create your profile and switch message requests on, and what they ask shows here.";
  return takes
    ? "No message requests. When someone who follows your profile asks to talk, it shows here, and nothing opens unless you accept."
    : "Message requests are switched off for your profile. Switch them on in Edit your profile.";
}
