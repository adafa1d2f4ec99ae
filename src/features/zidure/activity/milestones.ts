const first = [500, 100, 50, 10];

/** The number of likes worth telling of that has been reached: 10, 50, 100, 500, and then each thousand. */
export function milestoneOf(likes: number): number | undefined {
  return likes >= 1000 ? likes - (likes % 1000) : first.find((milestone) => likes >= milestone);
}
