#include "WorkFixture.h"

namespace {

// Plans that people have one after the other. They resemble each other, and are two.
struct Pair {
    const char* title;
    const char* steps;
    const char* nextTitle;
    const char* nextSteps;
};
constexpr Pair pairs[] = {
    {"Weekly plan", "Clean the garage|Call the dentist|Plan the meals|Do the laundry",
        "Weekly plan", "Buy a present for Mia|Plan the meals|Mow the lawn|Do the laundry"},
    {"My week", "Finish the report|Gym on Tuesday|Dinner with Sam", "My week",
        "Start the budget|Gym on Thursday|Visit grandma"},
    {"Today", "Answer the emails|Write the offer|Pick up the kids", "Today",
        "Answer the emails|Prepare the meeting|Buy bread"},
    {"Plan for today", "Water the plants|Pay the rent|Read 20 pages", "Plan for today",
        "Water the plants|Renew the passport|Read 20 pages"},
    {"Workout week 1", "Run 2 km|Do 10 push-ups|Stretch for 5 minutes", "Workout week 2",
        "Run 3 km|Do 15 push-ups|Stretch for 8 minutes"},
    {"Workout plan", "Run 2 km|Do 10 push-ups|Rest on Sunday", "Workout plan",
        "Run 4 km|Do 20 push-ups|Rest on Sunday"},
    {"Read chapter 1", "Read chapter 1|Take notes on chapter 1|Answer the questions of chapter 1",
        "Read chapter 2",
        "Read chapter 2|Take notes on chapter 2|Answer the questions of chapter 2"},
    {"Biology", "Read chapter 1|Learn the terms|Take the quiz", "Biology",
        "Read chapter 2|Learn the terms|Take the quiz"},
    {"Carrot cake", "Grate the carrots|Mix the batter|Bake for 40 minutes|Add the icing",
        "Chocolate cake", "Melt the chocolate|Mix the batter|Bake for 30 minutes|Dust with sugar"},
    {"Pancakes", "Mix flour and milk|Heat the pan|Fry the pancakes", "Omelette",
        "Beat the eggs|Heat the pan|Fry the omelette"},
    {"Tomato soup", "Chop the onions|Cook the tomatoes|Blend the soup|Season it", "Pumpkin soup",
        "Chop the onions|Cook the pumpkin|Blend the soup|Season it"},
    {"Sunday dinner", "Choose a recipe|Buy the food|Cook|Set the table", "Sunday dinner",
        "Roast the chicken|Peel the potatoes|Set the table|Light the candles"},
    {"Invoice for Miller", "Collect the hours|Write the invoice|Send it to Miller",
        "Invoice for Baker", "Collect the hours|Write the invoice|Send it to Baker"},
    {"Website for the bakery", "Ask for the texts|Choose a theme|Build the pages|Publish",
        "Website for the florist", "Ask for the photos|Choose a theme|Build the shop|Publish"},
    {"Client onboarding", "Call Ann|Send the contract|Set up the folder", "Client onboarding",
        "Call Tom|Send the contract|Set up the folder"},
    {"Blog post", "Choose the subject|Write the draft|Find a picture|Publish", "Blog post",
        "Interview the baker|Write the draft|Record a clip|Publish"},
    {"Newsletter for May", "Collect the news|Write the intro|Send it", "Newsletter for June",
        "Collect the news|Write the intro|Send it"},
    {"Trip to Rome", "Book the flight|Reserve a hotel|Pack the bag", "Trip to Oslo",
        "Book the train|Reserve a cabin|Pack warm clothes"},
    {"Move to the new flat", "Count the boxes|Call the movers|Cancel the power", "Paint the flat",
        "Buy the paint|Cover the floor|Paint the walls"},
    {"Garden in spring", "Dig the beds|Sow the beans|Water them", "Garden in autumn",
        "Rake the leaves|Plant the bulbs|Cover the beds"},
    {"Exam preparation", "Sort the notes|Solve exam 2023|Sleep well", "Exam preparation",
        "Sort the notes|Solve exam 2024|Sleep well"},
    {"Essay on Goethe", "Read the poem|Write the outline|Write the essay", "Essay on Schiller",
        "Read the play|Write the outline|Write the essay"},
    {"Spanish lesson", "Learn 20 words|Do exercise 3|Talk for 10 minutes", "Spanish lesson",
        "Learn 25 words|Do exercise 4|Talk for 15 minutes"},
    {"Team meeting", "Write the agenda|Invite everybody|Book the room", "Team meeting",
        "Collect the questions|Invite everybody|Prepare the slides"},
    {"Monday", "Open the shop|Count the till|Order flour", "Tuesday",
        "Open the shop|Count the till|Order sugar"},
    {"Birthday party for Leo", "Invite his friends|Bake a cake|Blow up balloons",
        "Birthday party for Ida", "Invite her friends|Order a cake|Plan a treasure hunt"},
    {"Fix the bike", "Clean the chain|Change the tyre|Test the brakes", "Fix the scooter",
        "Charge the battery|Change the tyre|Test the brakes"},
    {"Song one", "Write the lyrics|Find the chords|Record it", "Song two",
        "Write the lyrics|Find the melody|Record it"},
    {"Shopping", "Buy milk|Buy eggs|Buy bread", "Shopping", "Buy rice|Buy beans|Buy apples"},
    {"Calls", "Call mum|Call the bank|Call Tom", "Calls", "Call dad|Call the school|Call Ann"},
    {"Sprint 12", "Fix the login|Review the pull requests|Release 1.4", "Sprint 13",
        "Fix the search|Review the pull requests|Release 1.5"},
    {"Apply at Acme", "Adapt the CV|Write the letter|Send it", "Apply at Globex",
        "Adapt the CV|Write the letter|Prepare the interview"},
};

PlanSteps stepsOf(const QString& labels)
{
    PlanSteps steps;
    for (const QString& label : labels.split('|'))
        steps.push_back({.id = QString::number(steps.size() + 1), .labelText = label});
    return steps;
}

using Steps = std::vector<std::pair<QString, bool>>;

class NextPlanTest : public WorkFixture {
protected:
    Steps stepsAt(QUuid projectID)
    {
        Steps steps;
        for (const auto& item : stage->projects().planItemsForProject(projectID))
            steps.emplace_back(item.title, isComplete(item.status));
        return steps;
    }
};

TEST_F(NextPlanTest, LeavesTheOldOneWhole)
{
    enum Way { Asked, AskedLoosely, Started };
    QStringList merged;
    for (const Way way : {Asked, AskedLoosely, Started})
        for (const Pair& pair : pairs)
            for (const int thirds : {0, 1, 2, 3}) { // of the old one are done
                SCOPED_TRACE(testing::Message() << pair.title << ' ' << thirds << ' ' << way);
                companion().stopSession();
                companion().projects().deleteAllProjects();
                PlanSteps old = stepsOf(pair.steps);
                for (std::size_t at = 0; at < thirds * old.size() / 3; ++at)
                    old[at].status = GeminiLiveTodoTaskStatus::Done;
                const auto place = companion().projects().addProject(
                    {.title = pair.title}, itemsOf(old, pair.title, stage->clock.now()));
                const Steps before = stepsAt(place.projectID);
                const QuillfernWorkingPlanPatch next{
                    .titleText = pair.nextTitle, .steps = stepsOf(pair.nextSteps)};
                if (way == Started) {
                    companion().planning().applyProjectPlanResult(
                        ProjectPlanWorkingPlan{.planPatch = next}, pair.nextTitle,
                        companion().memory().atWork.place());
                } else {
                    resume(place);
                    drawUp(next, way == Asked ? std::optional(PlanPurpose::New) : std::nullopt);
                }
                const Steps after = stepsAt(place.projectID);
                for (const auto& step : before)
                    EXPECT_TRUE(std::ranges::count(after, step)) << step.first.toStdString();
                if (after != before) merged += pair.title;
                EXPECT_TRUE(after == before || way == AskedLoosely);
            }
    // Who isn't told that it is a new plan may take it for more steps of one that is half done.
    EXPECT_LE(merged.size(), 10) << merged.join(", ").toStdString();
}

}
