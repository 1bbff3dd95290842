/*
 * Holds the words that `start` shows, as data for `LoadStringA`, which searches by id and
 * language. The usage text and the failure text exist in several languages, the licence in
 * English. A language that is missing for a text falls back to the English entry.
 */
#include "desktop/start/texts.h"

#include "desktop/start/platform/platform.h"

// A macro and not a constant, so that the compiler can join it with the string literals beside it.
// It brings its own line end, and the tests expect the licence to begin with it.
#define VERSION "start 1.0\n"

// Each id needs an "en" entry, as `LoadStringA` has nothing else to fall back on, and the empty
// entry must stay last, since its null text ends the search. A bare language such as "pt" also
// serves "pt_BR". Texts are UTF-8 and must fit the 2048 bytes of `Text` with their terminator; a
// Cyrillic letter takes two. The failure texts have no line end, because `fail` adds ": " and the
// reason, while the others are shown as they stand. Option letters aren't translated:
// `parse_options` knows just these.
const StringResource STRING_TABLE[] = {
    {USAGE, "en",
     "Start a program, or open a document in the program normally used for files with that "
     "suffix. \n"
     "Usage: \n"
     "start [options] program_filename [...] \n"
     "start [options] document_filename \n"
     "\n"
     "Options: \n"
     "/M[inimized] Start the program minimized. \n"
     "/MAX[imized] Start the program maximized. \n"
     "/R[estored]  Start the program normally (neither minimized nor maximized). \n"
     "/W[ait]      Wait for started program to finish, then exit with its exit code. \n"
     "/L           Show end-user license. \n"
     "\n" VERSION "It comes without any warranty; see /L for its terms.\n"},
    {USAGE, "cs",
     "Spustí program nebo otevře dokument v programu, který se pro soubory s touto příponou "
     "obvykle používá.\n"
     "Použití:\n"
     "start [volby] program [...]\n"
     "start [volby] dokument\n"
     "\n"
     "Volby:\n"
     "/M[inimized] Spustí program minimalizovaný.\n"
     "/MAX[imized] Spustí program maximalizovaný.\n"
     "/R[estored]  Spustí program normálně (ani minimalizovaný, ani maximalizovaný).\n"
     "/W[ait]      Počká na ukončení programu a skončí s jeho návratovým kódem.\n"
     "/L           Zobrazí licenci.\n"
     "\n" VERSION "Bez jakékoli záruky; podmínky zobrazí /L.\n"},
    {USAGE, "da",
     "Starter et program eller åbner et dokument i det program, der normalt bruges til filer med "
     "den endelse.\n"
     "Brug:\n"
     "start [tilvalg] program [...]\n"
     "start [tilvalg] dokument\n"
     "\n"
     "Tilvalg:\n"
     "/M[inimized] Start programmet minimeret.\n"
     "/MAX[imized] Start programmet maksimeret.\n"
     "/R[estored]  Start programmet normalt (hverken minimeret eller maksimeret).\n"
     "/W[ait]      Vent, til programmet er færdigt, og afslut med dets afslutningskode.\n"
     "/L           Vis licensen.\n"
     "\n" VERSION "Uden nogen garanti; se vilkårene med /L.\n"},
    {USAGE, "de",
     "Startet ein Programm oder öffnet ein Dokument mit dem Programm, das zu dieser Dateiendung "
     "gehört.\n"
     "Aufruf:\n"
     "start [Optionen] Programm [...]\n"
     "start [Optionen] Dokument\n"
     "\n"
     "Optionen:\n"
     "/M[inimized] Das Programm minimiert starten.\n"
     "/MAX[imized] Das Programm maximiert starten.\n"
     "/R[estored]  Das Programm normal starten (weder minimiert noch maximiert).\n"
     "/W[ait]      Auf das Ende des Programms warten und dessen Rückgabewert übernehmen.\n"
     "/L           Die Lizenz anzeigen.\n"
     "\n" VERSION "Ohne jede Gewährleistung; die Bedingungen zeigt /L.\n"},
    {USAGE, "es",
     "Inicia un programa o abre un documento con el programa que se usa normalmente para los "
     "archivos con esa extensión.\n"
     "Uso:\n"
     "start [opciones] programa [...]\n"
     "start [opciones] documento\n"
     "\n"
     "Opciones:\n"
     "/M[inimized] Inicia el programa minimizado.\n"
     "/MAX[imized] Inicia el programa maximizado.\n"
     "/R[estored]  Inicia el programa normalmente (ni minimizado ni maximizado).\n"
     "/W[ait]      Espera a que termine el programa y sale con su código de salida.\n"
     "/L           Muestra la licencia.\n"
     "\n" VERSION "Sin garantía alguna; /L muestra las condiciones.\n"},
    {USAGE, "fr",
     "Lance un programme, ou ouvre un document avec le programme normalement utilisé pour les "
     "fichiers de ce type.\n"
     "Utilisation :\n"
     "start [options] programme [...]\n"
     "start [options] document\n"
     "\n"
     "Options :\n"
     "/M[inimized] Lance le programme en fenêtre réduite.\n"
     "/MAX[imized] Lance le programme en fenêtre agrandie.\n"
     "/R[estored]  Lance le programme normalement (ni réduit, ni agrandi).\n"
     "/W[ait]      Attend la fin du programme et renvoie son code de sortie.\n"
     "/L           Affiche la licence.\n"
     "\n" VERSION "Sans aucune garantie ; /L affiche les conditions.\n"},
    {USAGE, "hu",
     "Elindít egy programot, vagy megnyit egy dokumentumot az ilyen kiterjesztésű fájlokhoz "
     "rendelt programmal.\n"
     "Használat:\n"
     "start [kapcsolók] program [...]\n"
     "start [kapcsolók] dokumentum\n"
     "\n"
     "Kapcsolók:\n"
     "/M[inimized] A program indítása kis méretben.\n"
     "/MAX[imized] A program indítása teljes méretben.\n"
     "/R[estored]  A program indítása rendes méretben.\n"
     "/W[ait]      Megvárja a program végét, és annak kilépési kódjával lép ki.\n"
     "/L           A licenc megjelenítése.\n"
     "\n" VERSION "Semmilyen garancia nincs rá; a feltételeket az /L mutatja.\n"},
    {USAGE, "it",
     "Avvia un programma, o apre un documento con il programma normalmente usato per i file con "
     "quell'estensione.\n"
     "Uso:\n"
     "start [opzioni] programma [...]\n"
     "start [opzioni] documento\n"
     "\n"
     "Opzioni:\n"
     "/M[inimized] Avvia il programma ridotto a icona.\n"
     "/MAX[imized] Avvia il programma ingrandito.\n"
     "/R[estored]  Avvia il programma normalmente (né ridotto né ingrandito).\n"
     "/W[ait]      Attende la fine del programma ed esce con il suo codice di uscita.\n"
     "/L           Mostra la licenza.\n"
     "\n" VERSION "Senza alcuna garanzia; /L mostra le condizioni.\n"},
    {USAGE, "nl",
     "Start een programma, of opent een document met het programma dat gewoonlijk voor bestanden "
     "met die extensie wordt gebruikt.\n"
     "Gebruik:\n"
     "start [opties] programma [...]\n"
     "start [opties] document\n"
     "\n"
     "Opties:\n"
     "/M[inimized] Start het programma geminimaliseerd.\n"
     "/MAX[imized] Start het programma gemaximaliseerd.\n"
     "/R[estored]  Start het programma gewoon (niet geminimaliseerd en niet gemaximaliseerd).\n"
     "/W[ait]      Wacht tot het programma klaar is en eindig met zijn afsluitcode.\n"
     "/L           Toon de licentie.\n"
     "\n" VERSION "Zonder enige garantie; /L toont de voorwaarden.\n"},
    {USAGE, "pl",
     "Uruchamia program albo otwiera dokument w programie zwykle używanym do plików z tym "
     "rozszerzeniem.\n"
     "Użycie:\n"
     "start [opcje] program [...]\n"
     "start [opcje] dokument\n"
     "\n"
     "Opcje:\n"
     "/M[inimized] Uruchom program zminimalizowany.\n"
     "/MAX[imized] Uruchom program zmaksymalizowany.\n"
     "/R[estored]  Uruchom program normalnie (ani zminimalizowany, ani zmaksymalizowany).\n"
     "/W[ait]      Zaczekaj na koniec programu i zakończ z jego kodem wyjścia.\n"
     "/L           Pokaż licencję.\n"
     "\n" VERSION "Bez żadnej gwarancji; warunki pokazuje /L.\n"},
    {USAGE, "pt",
     "Inicia um programa, ou abre um documento com o programa normalmente usado para ficheiros "
     "com essa extensão.\n"
     "Utilização:\n"
     "start [opções] programa [...]\n"
     "start [opções] documento\n"
     "\n"
     "Opções:\n"
     "/M[inimized] Inicia o programa minimizado.\n"
     "/MAX[imized] Inicia o programa maximizado.\n"
     "/R[estored]  Inicia o programa normalmente (nem minimizado nem maximizado).\n"
     "/W[ait]      Espera que o programa termine e sai com o seu código de saída.\n"
     "/L           Mostra a licença.\n"
     "\n" VERSION "Sem qualquer garantia; /L mostra as condições.\n"},
    {USAGE, "ru",
     "Запускает программу или открывает документ в программе, связанной с файлами этого типа.\n"
     "Использование:\n"
     "start [параметры] программа [...]\n"
     "start [параметры] документ\n"
     "\n"
     "Параметры:\n"
     "/M[inimized] Запустить программу свёрнутой.\n"
     "/MAX[imized] Запустить программу развёрнутой.\n"
     "/R[estored]  Запустить программу в обычном окне.\n"
     "/W[ait]      Дождаться конца программы и выйти с её кодом возврата.\n"
     "/L           Показать лицензию.\n"
     "\n" VERSION "Без каких-либо гарантий; условия показывает /L.\n"},
    {USAGE, "sv",
     "Startar ett program, eller öppnar ett dokument i det program som normalt används för filer "
     "med den ändelsen.\n"
     "Användning:\n"
     "start [flaggor] program [...]\n"
     "start [flaggor] dokument\n"
     "\n"
     "Flaggor:\n"
     "/M[inimized] Starta programmet minimerat.\n"
     "/MAX[imized] Starta programmet maximerat.\n"
     "/R[estored]  Starta programmet normalt (varken minimerat eller maximerat).\n"
     "/W[ait]      Vänta tills programmet är klart och avsluta med dess slutkod.\n"
     "/L           Visa licensen.\n"
     "\n" VERSION "Utan någon garanti; /L visar villkoren.\n"},

    {LICENCE, "en",
     VERSION
     "It is a part of the workstation's software and may be used, copied and changed on the terms\n"
     "that hold for the whole of it. It comes without any warranty.\n"},

    {START_FAILURE, "en",
     "Application could not be started, or no application associated with the specified file.\n"
     "ShellExecuteEx failed"},
    {START_FAILURE, "cs",
     "Aplikaci nelze spustit, nebo k zadanému souboru není přiřazena žádná aplikace.\n"
     "ShellExecuteEx selhalo"},
    {START_FAILURE, "da",
     "Programmet kunne ikke startes, eller intet program er knyttet til filen.\n"
     "ShellExecuteEx mislykkedes"},
    {START_FAILURE, "de",
     "Die Anwendung konnte nicht gestartet werden, oder zu dieser Datei gehört keine.\n"
     "ShellExecuteEx ist gescheitert"},
    {START_FAILURE, "es",
     "No se pudo iniciar la aplicación, o no hay ninguna asociada con ese archivo.\n"
     "ShellExecuteEx falló"},
    {START_FAILURE, "fr",
     "L'application n'a pas pu être lancée, ou aucune n'est associée à ce fichier.\n"
     "Échec de ShellExecuteEx"},
    {START_FAILURE, "hu",
     "Az alkalmazás nem indítható, vagy nincs alkalmazás rendelve a megadott fájlhoz.\n"
     "A ShellExecuteEx nem sikerült"},
    {START_FAILURE, "it",
     "Impossibile avviare l'applicazione, o nessuna è associata a questo file.\n"
     "ShellExecuteEx non riuscito"},
    {START_FAILURE, "nl",
     "De toepassing kon niet worden gestart, of er hoort geen toepassing bij dit bestand.\n"
     "ShellExecuteEx is mislukt"},
    {START_FAILURE, "pl",
     "Nie można uruchomić aplikacji albo żadna nie jest skojarzona z tym plikiem.\n"
     "Błąd ShellExecuteEx"},
    {START_FAILURE, "pt",
     "Não foi possível iniciar a aplicação, ou nenhuma está associada a este ficheiro.\n"
     "ShellExecuteEx falhou"},
    {START_FAILURE, "ru",
     "Не удалось запустить приложение, или с этим файлом не связано ни одно.\n"
     "Сбой ShellExecuteEx"},
    {START_FAILURE, "sv",
     "Programmet kunde inte startas, eller inget program hör till filen.\n"
     "ShellExecuteEx misslyckades"},
    {},
};
