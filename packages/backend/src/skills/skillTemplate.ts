/** A skill to start from; the time makes its name unique. */
export function skillTemplate(createdAt: Date): string {
  return `---
name: my-skill-${createdAt.getTime()}
description: What is this skill for, and when should it be used?
---

# Goal

- Describe what you want the agent to accomplish.

# Steps

1. Step one...
2. Step two...

# Notes

- Risks / constraints / required validations.

<!-- createdAt: ${createdAt.toISOString()} -->
`;
}
