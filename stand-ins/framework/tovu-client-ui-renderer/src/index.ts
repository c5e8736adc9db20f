/** The row has nothing to do in the Host: it only puts the package's page half into the Web client. */
export function apply(): void {}
