let held: string | undefined

/** The ERP token of the signed-in user, or nothing. */
export function officialUserToken(): string | undefined {
  return held
}

export function holdUserToken(token: string | undefined): void {
  held = token
}
