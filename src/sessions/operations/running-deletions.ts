/** How many sessions are being deleted. Lists may still hold some that the server no longer knows. */
export const deletions = { running: 0 }
